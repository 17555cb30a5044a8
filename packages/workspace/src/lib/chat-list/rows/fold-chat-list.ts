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
  const { epoch, rev } = event
  const before = new Map(held?.rows.map((row) => [row.id, row]))
  const kept = (next: ChatListRow) => {
    const row = before.get(next.id)
    return row ? keep(row, next) : next
  }
  if (event.kind === 'snapshot') return { epoch, rev, rows: event.rows.map(kept) }
  if (!held || held.epoch !== epoch || held.rev !== event.from) return undefined
  const rows = new Map(before)
  for (const id of event.removed) rows.delete(id)
  for (const row of event.upserts) rows.set(row.id, kept(row))
  return { epoch, rev, rows: Array.from(rows.values()).toSorted(listedBefore) }
}

/** The list's order: the chat that began first comes first. */
export function listedBefore(one: Pick<ChatListRow, 'sessionId'>, other: Pick<ChatListRow, 'sessionId'>): number {
  if (one.sessionId === other.sessionId) return 0
  return one.sessionId < other.sessionId ? -1 : 1
}
