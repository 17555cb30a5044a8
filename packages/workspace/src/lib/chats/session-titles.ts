/*
 * Gives new sessions a default title that is still free in their chat, and recognises titles of
 * that form.
 */
import type { ChatId } from '../ids/folder-name.ts'
import { UNTITLED_CHAT_TITLE } from '../records/write/session-row.ts'
import { ChatReads } from './chat-reads.ts'

/** A default title for a new session, different from those of the chat's other sessions. */
export async function generateSessionTitle(chatId: ChatId): Promise<string> {
  const sessions = await ChatReads.sessions({ chatId, includeChildSessions: true })
  // If the sessions can't be read, no title counts as taken and the plain one is used.
  const taken = new Set(sessions.ok ? sessions.value.map(({ title }) => title) : [])
  if (!taken.has(UNTITLED_CHAT_TITLE)) return UNTITLED_CHAT_TITLE
  let number = 2
  // Takes the lowest free number: with 2 and 4 taken, it stops at 3.
  while (taken.has(`${UNTITLED_CHAT_TITLE} ${number}`)) number++
  return `${UNTITLED_CHAT_TITLE} ${number}`
}

const UNTITLED = new RegExp(`^${UNTITLED_CHAT_TITLE}(?: [1-9]\\d*)?$`)

export const isUntitledChatSessionTitle = (title: string): boolean => UNTITLED.test(title)
