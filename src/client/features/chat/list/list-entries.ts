import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { dayHeading } from './day-heading.ts'

/** One row of the virtual list. */
export type ListEntry =
  | { isHeading: true; key: string; text: string }
  /** `line` is what a search found in the chat, if it didn't find the chat's own row. */
  | { isHeading: false; key: string; chat: ChatListRow; line?: string }

/** Sorts chats by when the person last wrote in them, newest first. The day headings rely on this order. */
export const newestFirst = (chats: readonly ChatListRow[]): ChatListRow[] =>
  chats.toSorted((one, other) => other.lastUserMessageAt - one.lastUserMessageAt)

/** Groups chats by the day on which the person last wrote in them. `section` keeps the keys of several such lists distinct. */
export function groupChatsByDay(chats: readonly ChatListRow[], now: Date, section = ''): ListEntry[] {
  const entries: ListEntry[] = []
  let heading: string | undefined
  // Remember the bounds of the current day, so that only its first chat needs a calendar calculation.
  let dayStart = Infinity
  let dayEnd = -Infinity
  for (const chat of chats) {
    const at = chat.lastUserMessageAt
    if (at < dayStart || at >= dayEnd) {
      dayStart = new Date(at).setHours(0, 0, 0, 0)
      dayEnd = new Date(at).setHours(24, 0, 0, 0)
      const text = dayHeading(at, now)
      if (text !== heading) entries.push({ isHeading: true, key: `${section}day:${text}`, text })
      heading = text
    }
    entries.push({ isHeading: false, key: section ? `${section}${chat.id}` : chat.id, chat })
  }
  return entries
}

/** The next chat in a direction, or undefined at the end of the list. */
export function stepFrom(entries: readonly ListEntry[], index: number, step: 1 | -1): number | undefined {
  for (let next = index + step; next >= 0 && next < entries.length; next += step) if (!entries[next].isHeading) return next
  return undefined
}

export const isSameOrder = (before: readonly ListEntry[], entries: readonly ListEntry[]): boolean =>
  before.length === entries.length && entries.every(({ key }, index) => key === before[index].key)
