import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { CONTEXT_VERSION, type MessageMetadata, type SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { Agent } from '../contracts.ts'

// The baseline is how all requests of a session begin. It is written once and sent unchanged, so that the provider's cache holds. It also
// records the values that were told, against which later changes are measured.

type BaselineDue = 'none' | 'half' | 'older-shape' | 'rolled-over'
/** The roles in a baseline: `system` holds the agent's instructions, `user` describes its surroundings. */
const BASELINE_ROLES = ['system', 'user']

/** Returns why a session needs a new baseline, or undefined if its current one still holds. */
export function baselineDue({
  baseline,
  rolledOverAfterMessageId,
  systemPrompt,
}: {
  baseline: readonly SessionMessage[]
  rolledOverAfterMessageId?: MessageId | undefined
  /** The current prompt, which describes the tools of the request. */
  systemPrompt?: string | undefined
}): BaselineDue | undefined {
  const newest = baseline.at(-1)
  if (!newest) return 'none'
  // If the disk is full, the first message may be written, but neither the second nor the removal of the first.
  if (!BASELINE_ROLES.every((role) => baseline.some(({ metadata }) => metadata.realRole === role))) return 'half'
  if (baseline.some(({ metadata }) => (metadata.contextVersion ?? 0) < CONTEXT_VERSION)) return 'older-shape'
  const system = baseline.find(({ metadata }) => metadata.realRole === 'system')?.parts[0]
  if (systemPrompt !== undefined && system?.type === 'text' && system.text !== systemPrompt) return 'older-shape'
  return rolledOverAfterMessageId !== undefined && newest.id < rolledOverAfterMessageId ? 'rolled-over' : undefined
}

/**
 * Returns the baseline for a request: the session's own if it has one, or else its chat's. If two computers each wrote one at the same
 * time, the newest message of each role counts.
 */
function baselineInForce(contextMessages: readonly SessionMessage[], sessionId: SessionId): SessionMessage[] {
  const own = contextMessages.filter(({ metadata }) => metadata.sessionId === sessionId)
  const newest = new Map((own.length ? own : contextMessages).map((message) => [message.metadata.realRole, message]))
  return Array.from(newest.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
}

/** Like `baselineInForce`, for a whole history. */
export const baselineIn = (messages: readonly SessionMessage[], sessionId: SessionId): SessionMessage[] =>
  baselineInForce(
    messages.filter(({ role }) => role === 'session-context'),
    sessionId,
  )

type RecordedKey = 'apps' | 'folders' | 'skills'

/** Returns a recorded value of the baseline, and the message after which all its changes were told. */
export function baselineRecorded<Key extends RecordedKey>(
  messages: readonly SessionMessage[],
  sessionId: SessionId,
  key: Key,
): { value: NonNullable<MessageMetadata[Key]>; writtenAt: MessageId } | undefined {
  const baseline = baselineIn(messages, sessionId)
  const value = baseline.find(({ metadata }) => key in metadata)?.metadata[key]
  const last = baseline.at(-1)
  return last && value !== undefined && value !== null ? { value, writtenAt: last.id } : undefined
}

type BaselineInput = OfSession & {
  agent: Pick<Agent, 'getMessages' | 'systemPrompt'>
  /** All context messages of the session, including those from before the window was cut. */
  contextMessages: readonly SessionMessage[]
  model: AIGatewayModel
  rolledOverAfterMessageId?: MessageId | undefined
  /** Set for a question that is asked beside the session, which must not write anything. */
  readOnly?: boolean
}

/** Returns the baseline for a request, and writes a new one if it is due. */
export async function sessionBaseline(given: BaselineInput): Promise<Result<SessionMessage[]>> {
  const { agent, chatId, contextMessages, model, readOnly = false, rolledOverAfterMessageId, sessionId } = given
  const baseline = baselineInForce(contextMessages, sessionId)
  if (!baselineDue({ baseline, rolledOverAfterMessageId, systemPrompt: agent.systemPrompt?.() })) return ok(baseline)
  if (readOnly && baseline.length) return ok(baseline)

  const fresh = (await agent.getMessages({ chatId, model, sessionId })).map((message): SessionMessage => ({
    ...message,
    metadata: { ...message.metadata, contextVersion: CONTEXT_VERSION },
  }))
  if (readOnly) return ok(fresh)
  // Retract only the session's own. A task's history merely borrows the chat's.
  const own = contextMessages.filter(({ metadata }) => metadata.sessionId === sessionId).map(({ id }) => id)
  if (own.length) {
    const retracted = await ChatWrites.retract(chatId, sessionId, own)
    if (!retracted.ok) return retracted
  }
  const written = await Promise.all(fresh.map((message) => ChatWrites.saveMessageWithParts(message, chatId)))
  const failed = written.find((each) => !each.ok)
  if (!failed) return ok(fresh)
  // Remove a half-written baseline, or the next request would take it for a complete one.
  const landed = fresh.filter((_, index) => written[index].ok).map(({ id }) => id)
  if (landed.length) await ChatWrites.retract(chatId, sessionId, landed)
  return failed
}
