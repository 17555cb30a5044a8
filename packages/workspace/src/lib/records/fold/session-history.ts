import type { SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { FoldedChat } from './folded-chat.ts'

/**
 * A session's messages as the model reads them. Those of a task begin with its parent's messages up to the one at which the task was
 * started, and everything that the parent was told at its own start.
 */
export function historyOf(chat: FoldedChat, sessionId: SessionId, met: ReadonlySet<SessionId> = new Set()): readonly SessionMessage[] {
  const session = chat.sessions.find(({ id }) => id === sessionId)
  // Damaged records can make a session its own ancestor. Include it only once.
  if (!session || met.has(sessionId)) return []
  const { forkedAt, messages, parent } = session
  if (!parent || !forkedAt) return messages
  const firstOwn = messages[0]?.id
  const before = historyOf(chat, parent, new Set(met).add(sessionId)).filter(
    ({ id, role }) => id <= forkedAt || (role === 'session-context' && (firstOwn === undefined || id < firstOwn)),
  )
  return [...before, ...messages]
}
