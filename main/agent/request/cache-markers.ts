import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ModelMessage } from 'ai'

type Marked = { providerOptions?: ModelMessage['providerOptions'] }

/** How each kind of connection marks a cache point. */
const MARKER = {
  anthropic: { cacheControl: { type: 'ephemeral' } },
  bedrock: { cachePoint: { type: 'ephemeral' } },
  openaiCompatible: { cache_control: { type: 'ephemeral' } },
} satisfies ModelMessage['providerOptions']

const MARKED_SYSTEM_MESSAGES = 2
const MARKED_LAST_MESSAGES = 2

/** Marks up to where Anthropic's models should cache. Changes the array in place, but copies the messages, because requests share them. */
export function addCacheControlToMessages({ messages, model }: { messages: ModelMessage[]; model: AIGatewayModel }): ModelMessage[] {
  if (!isAnthropics(model)) return messages
  const system: number[] = []
  const others: number[] = []
  for (const [index, { role }] of messages.entries()) (role === 'system' ? system : others).push(index)
  for (const index of [...system.slice(0, MARKED_SYSTEM_MESSAGES), ...others.slice(-MARKED_LAST_MESSAGES)]) {
    const message = messages[index]
    const isKeptOnMessage = model.params.provider === 'anthropic' || message.role === 'assistant'
    messages[index] = (isKeptOnMessage ? undefined : withMarkedItem(message)) ?? marked(message)
  }
  return messages
}

const isAnthropics = ({ author, canonicalId }: AIGatewayModel) => author === 'anthropic' || /(?:^|\/)claude-/.test(canonicalId)

/** Puts the marker on the message's last item, for connections that drop it from the message itself. */
function withMarkedItem(message: ModelMessage): ModelMessage | undefined {
  if (typeof message.content === 'string') return undefined
  const item = message.content.at(-1)
  if (!item || item.type === 'tool-approval-response') return undefined
  return { ...message, content: [...message.content.slice(0, -1), marked(item as Marked)] } as ModelMessage
}

function marked<Each extends Marked>(each: Each): Each {
  const providerOptions = { ...each.providerOptions }
  for (const [provider, marker] of Object.entries(MARKER)) providerOptions[provider] = { ...providerOptions[provider], ...marker }
  return { ...each, providerOptions }
}
