import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ModelMessage } from 'ai'

type Marked = { providerOptions?: ModelMessage['providerOptions'] }

/** One cache point as each way to the model spells it. */
const MARKER = {
  anthropic: { cacheControl: { type: 'ephemeral' } },
  bedrock: { cachePoint: { type: 'ephemeral' } },
  openaiCompatible: { cache_control: { type: 'ephemeral' } },
} satisfies ModelMessage['providerOptions']

const MARKED_SYSTEM_MESSAGES = 2
const MARKED_LAST_MESSAGES = 2

/** Anthropic's models cache up to where they are told to; the messages are changed in place. */
export function addCacheControlToMessages({ messages, model }: { messages: ModelMessage[]; model: AIGatewayModel }): ModelMessage[] {
  if (!isAnthropics(model)) return messages
  const isSystem = ({ role }: ModelMessage) => role === 'system'
  const chosen = [
    ...messages.filter(isSystem).slice(0, MARKED_SYSTEM_MESSAGES),
    ...messages.filter((message) => !isSystem(message)).slice(-MARKED_LAST_MESSAGES),
  ]
  for (const message of chosen) {
    const last = model.params.provider === 'anthropic' || message.role === 'assistant' ? undefined : lastItemOf(message)
    mark(last ?? message)
  }
  return messages
}

const isAnthropics = ({ author, canonicalId }: AIGatewayModel) => author === 'anthropic' || /(?:^|\/)claude-/.test(canonicalId)

/** What of a message can carry the marker where the way to the model drops it from the message itself. */
function lastItemOf({ content }: ModelMessage): Marked | undefined {
  const item = typeof content === 'string' ? undefined : content.at(-1)
  return item && item.type !== 'tool-approval-response' ? (item as Marked) : undefined
}

function mark(marked: Marked) {
  const merged = { ...marked.providerOptions }
  for (const [provider, marker] of Object.entries(MARKER)) merged[provider] = { ...merged[provider], ...marker }
  marked.providerOptions = merged
}
