import { hash } from 'node:crypto'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { SEALED_THOUGHTS_CODE } from '@tesselwick/ai-gateway/lib/provider-failure/codes.ts'
import { structuredCodes } from '@tesselwick/ai-gateway/lib/provider-failure/evidence.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ReasoningPart, SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { AssistantModelMessage, ModelMessage, ToolModelMessage } from 'ai'
import { callKeys } from './clearing/rendered-results.ts'

// Removes what earlier models left in a conversation that the current model can't take.

/** Returns the newest request that a provider refused because it couldn't decrypt thoughts in it. */
export const sealedThoughtsRefusedIn = (messages: readonly SessionMessage[]): MessageId | undefined =>
  messages.findLast(({ metadata: { error } }) => structuredCodes(error?.responseBody).includes(SEALED_THOUGHTS_CODE))?.id

/**
 * Removes reasoning that other models encrypted, and all encrypted reasoning from before `refused`, because the current provider can't read
 * it.
 */
export function removeCrossModelReasoningDetails({
  messages,
  model,
  refused,
}: {
  messages: readonly SessionMessage[]
  model: Pick<AIGatewayModel, 'canonicalId' | 'params'>
  refused?: MessageId | undefined
}) {
  const sourceModelIds = new Set<string>()
  const sourceProviderIds = new Set<string>()
  let redactedMessageCount = 0
  let redactedReasoningDetailsCount = 0
  const redacted = messages.map((message) => {
    const { modelId, providerId } = message.metadata
    const isOwn = modelId === model.canonicalId && providerId === model.params.provider && !(refused && message.id < refused)
    if (message.role !== 'assistant' || isOwn) return message
    const parts = message.parts.map(removeEncryptedReasoningFromPart)
    const changed = parts.filter((part, index) => part !== message.parts[index]).length
    if (!changed) return message
    redactedMessageCount++
    redactedReasoningDetailsCount += changed
    if (modelId !== undefined) sourceModelIds.add(modelId)
    if (providerId !== undefined) sourceProviderIds.add(providerId)
    return { ...message, parts }
  })
  return {
    messages: redacted,
    redactedMessageCount,
    redactedReasoningDetailsCount,
    sourceModelIds: Array.from(sourceModelIds),
    sourceProviderIds: Array.from(sourceProviderIds),
  }
}

/**
 * The fields in which each kind of provider seals a thought. Providers refuse requests with another provider's seal, and those with a
 * thought's id but without its sealed part. In a thought with several parts, only the last one has the seal.
 */
const SEALS = new Map([
  ['anthropic', ['redactedData', 'signature']],
  ['openai', ['itemId', 'reasoningEncryptedContent']],
  ['xai', ['itemId', 'reasoningEncryptedContent']],
])

function removeEncryptedReasoningFromPart(part: SessionMessagePart): SessionMessagePart {
  if (part.type !== 'reasoning' || !part.providerMetadata) return part
  const { providerMetadata, ...reasoning } = part
  const known = Object.entries(providerMetadata)
  const kept = known.filter(([speech, told]) => !SEALS.get(speech)?.some((seal) => told?.[seal]))
  if (kept.length === known.length) return part
  const hasMore = kept.some(([, told]) => told !== undefined)
  return { ...reasoning, ...(hasMore && { providerMetadata: Object.fromEntries(kept) }) } satisfies ReasoningPart
}

/** The ids that most providers accept for a call. */
const PLAIN_ID = /^[\w-]{1,64}$/
/** Mistral's models accept only these, on any provider. */
const SHORT_ID = /^[a-z\d]{9}$/i
const takesShortIds = ({ canonicalId }: Pick<AIGatewayModel, 'canonicalId'>) => /[sx]tral/i.test(canonicalId)

/** Returns a call's id in a form that the model accepts. The same id always gives the same result, so that calls keep their results. */
function normalizeToolCallId(id: string, isShort = false): string {
  if ((isShort ? SHORT_ID : PLAIN_ID).test(id)) return id
  const digest = hash('sha256', id)
  return isShort ? digest.slice(0, 9) : `${id.replace(/[^\w-]/g, '_').slice(0, 40)}_${digest.slice(0, 16)}`
}

type AssistantPart = Exclude<AssistantModelMessage['content'], string>[number]
type AnyPart = AssistantPart | ToolModelMessage['content'][number]

const normalizeAssistantPart = <Part extends AnyPart>(part: Part, normalize: (id: string) => string = normalizeToolCallId): Part =>
  'toolCallId' in part ? { ...part, toolCallId: normalize(part.toolCallId) } : part

/** Gives every call in the request a unique id that the model accepts. Some models reuse ids, which others refuse. */
export function withNormalizedToolCallIds(
  messages: readonly ModelMessage[],
  model: Pick<AIGatewayModel, 'canonicalId'>,
): readonly ModelMessage[] {
  const isShort = takesShortIds(model)
  const [keyOfCall, keyOfResult] = [callKeys(), callKeys()]
  const normalized = <Part extends AnyPart>(part: Part): Part =>
    normalizeAssistantPart(part, (id) => normalizeToolCallId((part.type === 'tool-result' ? keyOfResult : keyOfCall)(id), isShort))
  return messages.map((message): ModelMessage => {
    if (message.role === 'tool') return { ...message, content: message.content.map(normalized) }
    if (message.role !== 'assistant' || typeof message.content === 'string') return message
    return { ...message, content: message.content.map(normalized) }
  })
}
