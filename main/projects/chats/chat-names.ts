import { listChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { cutAtWord } from '@tesselwick/shared/cut-text.ts'

// Chat names appear side by side, so no two should read the same.

const RECENT_TITLES = 20
const TITLE_MAX = 60

export type OtherChatNames = { recent: string[]; taken: ReadonlySet<string> }

/** The names of the person's other chats: the newest ones to show to a model, and the keys of all names in use. */
export async function namesBeside(chatId: ChatId): Promise<OtherChatNames> {
  const named = (await listChats()).filter(({ id, titled }) => titled && id !== chatId)
  const newest = named.filter(({ archived }) => !archived).toSorted((one, other) => other.updatedAt - one.updatedAt)
  return {
    recent: newest.slice(0, RECENT_TITLES).map(({ title }) => title),
    // Includes archived chats, since a search finds them too.
    taken: new Set(named.map(({ title }) => nameKey(title))),
  }
}

/** A title's normalized form. Titles with the same key read as the same name. */
export const nameKey = (title: string): string =>
  title
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

export const cappedTitle = (title: string): string => cutAtWord(title.replace(/\s+/g, ' '), TITLE_MAX)

/** The title, with the lowest number that makes it unique if it is taken. */
export function untakenTitle(title: string, taken: ReadonlySet<string>): string {
  for (let number = 2; ; number++) {
    const numbered = `${cutAtWord(title, TITLE_MAX - 1 - String(number).length)} ${number}`
    if (!taken.has(nameKey(numbered))) return numbered
  }
}
