import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { shareEqualDeep } from '../../kit/tools/share-equal-deep.ts'

/**
 * Reuses the previous row object of each chat if nothing in it has changed, even if the row has moved. So adding or removing a chat doesn't
 * affect the other rows.
 */
export function shareChatList(previous: unknown, next: unknown): unknown {
  if (!isRows(previous) || !isRows(next)) return shareEqualDeep(previous, next)
  if (previous === next) return previous
  let byId: Map<ChatListRow['id'], ChatListRow> | undefined
  const shared = next.map((row, index) => {
    const before = previous[index]
    if (before === row) return row
    if (before?.id === row.id) return shareEqualDeep(before, row)
    byId ??= new Map(previous.map((each) => [each.id, each]))
    return shareEqualDeep(byId.get(row.id), row)
  })
  return shared.length === previous.length && shared.every((row, index) => row === previous[index]) ? previous : shared
}

const isRows = (value: unknown): value is ChatListRow[] =>
  Array.isArray(value) && value.every((row: unknown) => typeof row === 'object' && row !== null && 'id' in row)
