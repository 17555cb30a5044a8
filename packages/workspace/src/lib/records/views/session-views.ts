import type { MessageId, SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { inConversation, isConversational } from '../../session-message/predicates.ts'
import { historyOf } from '../fold/session-history.ts'
import type { ChatRead } from '../write/chat-records.ts'
import { findById } from '../../ids/id-order.ts'
import { cachedLoad, inflated } from './inflated-blobs.ts'

type Which = {
  /** Whether a task's messages begin with those of its chat. True by default. */
  inherited?: boolean
  only?: ReadonlySet<MessageId>
}
export type TranscriptOptions = Which & {
  /** Whether to include the bytes of files that calls returned. */
  bytes?: boolean
  live?: boolean
}

/** A session's messages for readers: those that are written, combined with the current parts of the running turn. */
export async function transcriptView(
  read: ChatRead,
  sessionId: SessionId,
  { bytes = false, live = true, ...which }: TranscriptOptions = {},
): Promise<SessionMessage[]> {
  // These already include the steps, but without bytes.
  const stored = storedMessages(read, sessionId, which)
  const steps = bytes ? await stepsView(read, sessionId, which) : []
  return mergeViews(stored, steps, live ? liveView(read, sessionId, which) : [])
}

export function storedMessages({ chat }: ChatRead, sessionId: SessionId, { inherited = true, only }: Which): readonly SessionMessage[] {
  const messages = inherited ? historyOf(chat, sessionId) : (chat.sessions.find(({ id }) => id === sessionId)?.messages ?? [])
  return only ? messages.filter(({ id }) => only.has(id)) : messages
}

/** The parts that aren't shown in the conversation: calls, thoughts, the session's initial context and notes for developers. */
export async function stepsView(
  read: ChatRead,
  sessionId: SessionId,
  { bytes = true, ...which }: Which & { bytes?: boolean } = {},
): Promise<SessionMessage[]> {
  const load = cachedLoad(read.load)
  const steps = storedMessages(read, sessionId, which).flatMap((message) => {
    const parts = message.parts.filter((part) => !inConversation(message, part))
    return parts.length || !isConversational(message) ? [{ ...message, parts }] : []
  })
  if (!bytes) return steps
  for (const message of steps) message.parts = await Promise.all(message.parts.map((part) => inflated(part, load)))
  return steps
}

/** The parts of the running turn that aren't written yet. These are copies, so that readers can't change the turn. */
export function liveView({ chat, live }: ChatRead, sessionId: SessionId, { only }: Pick<Which, 'only'> = {}): SessionMessage[] {
  const turn = live.get(sessionId)
  if (!turn) return []
  const held = Map.groupBy(turn.parts.values(), ({ metadata }) => metadata.messageId)
  const ids = new Set([...(turn.message ? [turn.message.id] : []), ...held.keys()])
  const written = chat.sessions.find(({ id }) => id === sessionId)?.messages ?? []
  return Array.from(ids)
    .filter((id) => !only || only.has(id))
    .toSorted()
    .flatMap((id) => {
      const message = turn.message?.id === id ? turn.message : findById(written, id)
      if (!message) return []
      const { metadata, role } = message
      return structuredClone({ id, role, metadata, parts: (held.get(id) ?? []).toSorted(byPartId) })
    })
}

/** Combines several views of a session. If they contain the same part, the last view's version is used. */
export function mergeViews(...views: readonly (readonly SessionMessage[])[]): SessionMessage[] {
  const [first = [], ...others] = views.filter(({ length }) => length)
  // Without a running turn there is nothing to combine, and windows read a long session page after page.
  if (!others.length && isInOrder(first)) return first.slice()
  const merged = new Map<MessageId, SessionMessage>()
  for (const message of views.flat()) {
    const before = merged.get(message.id)
    merged.set(message.id, before ? { ...message, parts: mergedParts(before.parts, message.parts) } : message)
  }
  return Array.from(merged.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
}

const isInOrder = (messages: readonly SessionMessage[]) => messages.every(({ id }, at) => at === 0 || messages[at - 1].id < id)

function mergedParts(before: readonly SessionMessagePart[], after: readonly SessionMessagePart[]): SessionMessagePart[] {
  const parts = new Map(before.map((part) => [part.metadata.id, part]))
  for (const part of after) parts.set(part.metadata.id, part)
  return Array.from(parts.values()).toSorted(byPartId)
}

const byPartId = (one: SessionMessagePart, other: SessionMessagePart) => (one.metadata.id < other.metadata.id ? -1 : 1)
