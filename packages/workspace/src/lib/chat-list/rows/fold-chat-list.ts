import type { ChatListEvent, ChatListRow, HeldChatList } from './chat-list-row.ts'

type Keep = (held: ChatListRow, next: ChatListRow) => ChatListRow

/**
 * The list after one event, or nothing for a change that does not go on from what is held: the list has
 * to be read again then. Rows that the event does not name stay the same objects; for those it names,
 * `keep` chooses the object.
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
  // Most changes are of chats that have their place: only others have ten thousand rows put in order again.
  return { ...state, rows: named.size ? [...rows, ...named.values()].toSorted(listedBefore) : rows }
}

/** The list's order: the chat that began first comes first. */
export function listedBefore(one: Pick<ChatListRow, 'sessionId'>, other: Pick<ChatListRow, 'sessionId'>): number {
  if (one.sessionId === other.sessionId) return 0
  return one.sessionId < other.sessionId ? -1 : 1
}
