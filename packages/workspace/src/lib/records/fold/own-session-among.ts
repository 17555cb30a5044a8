import type { SessionId } from '../../ids/store-id.ts'
import type { LogHeader } from '../format/record-schemas.ts'

type Found = { id: SessionId; header: Pick<LogHeader, 'parent'> | undefined }

/**
 * Which of a chat's sessions is its own, rather than that of a task: the oldest whose header names no parent. A session without a readable
 * header is only the chat's own if no other can be. Undefined if all are tasks.
 */
export function ownSessionAmong(sessions: readonly Found[]): SessionId | undefined {
  const oldestFirst = sessions.toSorted((one, other) => (one.id < other.id ? -1 : 1))
  const own = oldestFirst.find(({ header }) => header && !header.parent)
  if (own) return own.id
  const parents = new Set(sessions.map(({ header }) => header?.parent))
  const unknown = oldestFirst.filter(({ header }) => !header)
  return (unknown.find(({ id }) => parents.has(id)) ?? unknown.at(0))?.id
}
