import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { shareEqualDeep } from '../share-equal-deep.ts'

/** Shares each row with the one of the same chat before, wherever it stood, so that a chat more or less leaves the others as they were. */
export function shareChatList(previous: unknown, next: unknown): unknown {
  if (!isRows(previous) || !isRows(next)) return shareEqualDeep(previous, next)
  if (previous === next) return previous
  const before = new Map(previous.map((row) => [row.id, row]))
  const shared = next.map((row) => shareEqualDeep(before.get(row.id), row))
  return shared.length === previous.length && shared.every((row, index) => row === previous[index]) ? previous : shared
}

const isRows = (value: unknown): value is ChatListRow[] =>
  Array.isArray(value) && value.every((row: unknown) => typeof row === 'object' && row !== null && 'id' in row)
