import type { ChatListEvent, ChatListRow, HeldChatList } from './chat-list-row.ts'

type Keep = (held: ChatListRow, next: ChatListRow) => ChatListRow

/**
 * The list after an event. Undefined if a change doesn't apply to the held list; then read the whole list again. Rows that the event
 * doesn't name stay the same objects. For each row that it names, `keep` chooses between the held and the new object.
 */
export function foldChatList(
  held: HeldChatList | undefined,
  event: ChatListEvent,
  keep: Keep = (_, next) => next,
): HeldChatList | undefined {
  const { epoch, hasMore, rev } = event
  const state = { epoch, rev, ...(hasMore && { hasMore }) }
  if (event.kind === 'snapshot') {
    const before = new Map(held?.rows.map((row) => [row.id, row]))
    const kept = (next: ChatListRow) => {
      const row = before.get(next.id)
      return row ? keep(row, next) : next
    }
    return { ...state, rows: event.rows.map(kept) }
  }
  if (!held || held.epoch !== epoch || held.rev !== event.from) return undefined
  const removed = new Set(event.removed)
  const named = new Map(event.upserts.map((row) => [row.id, row]))
  const rows: ChatListRow[] = []
  for (const row of held.rows) {
    const next = named.get(row.id)
    if (next) rows.push(keep(row, next))
    else if (!removed.has(row.id)) rows.push(row)
    named.delete(row.id)
  }
  // Most changes are to chats that are already in the list. Sort its ten thousand rows only when there are new ones.
  return { ...state, rows: named.size ? [...rows, ...named.values()].toSorted(listedBefore) : rows }
}

/** The list's order: the oldest chat first. */
export function listedBefore(one: Pick<ChatListRow, 'sessionId'>, other: Pick<ChatListRow, 'sessionId'>): number {
  if (one.sessionId === other.sessionId) return 0
  return one.sessionId < other.sessionId ? -1 : 1
}
