import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { CONTEXT_VERSION, type MessageMetadata, type SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { Agent } from '../contracts.ts'

// What a session's requests begin with: written once and sent as it stands, so that the provider's cache holds.
// It also records the values that it told, from which every later change is measured.

type BaselineDue = 'none' | 'half' | 'older-shape' | 'rolled-over'
/** Who says what a baseline holds: the agent's instructions, and what it is told of its surroundings. */
const BASELINE_ROLES = ['system', 'user']

/** Why a session is to be told everything anew, or nothing while its baseline stands. */
export function baselineDue({
  baseline,
  rolledOverAfterMessageId,
  systemPrompt,
}: {
  baseline: readonly SessionMessage[]
  rolledOverAfterMessageId?: MessageId | undefined
  /** As it reads now: it tells of the tools that go with the request. */
  systemPrompt?: string | undefined
}): BaselineDue | undefined {
  const newest = baseline.at(-1)
  if (!newest) return 'none'
  // A full disk can take the first message, and neither the second nor what takes the first back.
  if (!BASELINE_ROLES.every((role) => baseline.some(({ metadata }) => metadata.realRole === role))) return 'half'
  if (baseline.some(({ metadata }) => (metadata.contextVersion ?? 0) < CONTEXT_VERSION)) return 'older-shape'
  const system = baseline.find(({ metadata }) => metadata.realRole === 'system')?.parts[0]
  if (systemPrompt !== undefined && system?.type === 'text' && system.text !== systemPrompt) return 'older-shape'
  return rolledOverAfterMessageId !== undefined && newest.id < rolledOverAfterMessageId ? 'rolled-over' : undefined
}

/**
 * The baseline that a request starts with: the session's own once it wrote one, else its chat's. Of several that two
 * computers wrote at the same time, the newest of each role holds.
 */
function baselineInForce(contextMessages: readonly SessionMessage[], sessionId: SessionId): SessionMessage[] {
  const own = contextMessages.filter(({ metadata }) => metadata.sessionId === sessionId)
  const newest = new Map((own.length ? own : contextMessages).map((message) => [message.metadata.realRole, message]))
  return Array.from(newest.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
}

/** The same from a whole history. */
export const baselineIn = (messages: readonly SessionMessage[], sessionId: SessionId): SessionMessage[] =>
  baselineInForce(
    messages.filter(({ role }) => role === 'session-context'),
    sessionId,
  )

type RecordedKey = 'apps' | 'folders' | 'skills'

/** What the baseline told under a key, and the message after which every change of it was told. */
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
  /** Every one of the session's history, also those from before the window was reset. */
  contextMessages: readonly SessionMessage[]
  model: AIGatewayModel
  rolledOverAfterMessageId?: MessageId | undefined
  /** For a question asked beside the session: writes nothing. */
  readOnly?: boolean
}

/** The baseline for a request, written now where one is due. */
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
  // The chat's own stays: a task's history only borrows it.
  const own = contextMessages.filter(({ metadata }) => metadata.sessionId === sessionId).map(({ id }) => id)
  if (own.length) {
    const retracted = await ChatWrites.retract(chatId, sessionId, own)
    if (!retracted.ok) return retracted
  }
  const written = await Promise.all(fresh.map((message) => ChatWrites.saveMessageWithParts(message, chatId)))
  const failed = written.find((each) => !each.ok)
  if (!failed) return ok(fresh)
  // Half a baseline would pass for a whole one in the next request.
  const landed = fresh.filter((_, index) => written[index].ok).map(({ id }) => id)
  if (landed.length) await ChatWrites.retract(chatId, sessionId, landed)
  return failed
}
