/*
 * Builds the summary of keys and values that describes an exported session. Times and tokens come
 * from the shared usage summary, while messages, tool calls and models are counted or collected
 * here. Both model lists are sorted by name and list a model once per key, however many messages
 * used it.
 */
import { namesSameModel } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { SessionRow } from '@tesselwick/workspace/lib/records/write/session-row.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { getUsageSummaryFromMessages } from '../../agent/tasks/usage-summary.ts'
import { utcStamp } from '../../draft-files/utc-stamp.ts'

export type ExportedSession = Pick<SessionRow, 'createdAt' | 'id' | 'parentId' | 'title'> & { messages: readonly SessionMessage[] }

/** Returns the model that the provider says it used, if it differs from the requested one. */
export function servedModelOf({ metadata: { modelId, modelIdServed } }: SessionMessage): string | undefined {
  // Compared with `namesSameModel` and not with `===`, so that two spellings which it takes for
  // one model aren't reported as a difference. A message without a served name gives undefined.
  return modelIdServed !== undefined && !namesSameModel(modelId ?? '', modelIdServed) ? modelIdServed : undefined
}

/** Sums up a session in numbers and names. Keys without a value are left out of the document. */
export function buildSessionFrontMatter({ createdAt, id, messages, parentId, title }: ExportedSession): Record<string, unknown> {
  const usage = getUsageSummaryFromMessages(messages)
  // Messages without a differing model add nothing, as `flatMap` flattens the empty array away. If
  // none is left, `modelsServed` becomes undefined instead of an empty list.
  const served = [...new Set(messages.flatMap((message) => servedModelOf(message) ?? []))].toSorted((one, other) =>
    one.localeCompare(other),
  )
  const count = (role: SessionMessage['role']) => messages.filter((message) => message.role === role).length
  return {
    activeDurationMs: usage.activeMs,
    aiGenerationDurationMs: usage.msToFinish,
    assistantMessageCount: count('assistant'),
    created: utcStamp(createdAt),
    messageCount: messages.length,
    modelsServed: served.length ? served : undefined,
    modelsUsed: modelsUsed(messages),
    parentSessionId: parentId,
    sessionId: id,
    title,
    toolCallCount: messages.reduce((sum, { parts }) => sum + parts.filter(isToolPart).length, 0),
    usage: {
      cacheReadTokens: usage.inputTokenDetails.cacheReadTokens,
      cacheWriteTokens: usage.inputTokenDetails.cacheWriteTokens,
      inputTokens: usage.inputTokens,
      outputTokens: usage.outputTokens,
      reasoningTokens: usage.outputTokenDetails.reasoningTokens,
      totalTokens: usage.totalTokens,
    },
    userMessageCount: count('user'),
  }
}

/**
 * Lists the models of the assistant's messages, skipping those that lack a model or provider id.
 */
function modelsUsed(messages: readonly SessionMessage[]) {
  const models = new Map<string, { modelId: string; modelUri?: string; providerId: string }>()
  for (const { metadata, role } of messages) {
    const { aiGatewayModel, modelId, providerId } = metadata
    if (role !== 'assistant' || modelId === undefined || providerId === undefined) continue
    const modelUri = aiGatewayModel?.uri
    // The gateway's URI is the key where there is one. Three replies from one provider and model
    // without a URI give one entry, but a fourth with a URI adds a second.
    models.set(modelUri ?? `${providerId}/${modelId}`, { modelId, ...(modelUri !== undefined && { modelUri }), providerId })
  }
  const nameOf = ({ modelId, providerId }: { modelId: string; providerId: string }) => `${providerId}/${modelId}`
  return Array.from(models.values()).toSorted((one, other) => nameOf(one).localeCompare(nameOf(other)))
}
