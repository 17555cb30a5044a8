import { listChats } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { cutAtWord } from '@tesselwick/shared/cut-text.ts'

// Names stand beside other names: no two chats should read the same.

const RECENT_TITLES = 20
const TITLE_MAX = 60

export type NamesBeside = { recent: string[]; taken: ReadonlySet<string> }

/** The names of the person's other chats: the newest to tell a model of, and the keys of all that are taken. */
export async function namesBeside(chatId: ChatId): Promise<NamesBeside> {
  const named = (await listChats()).filter(({ id, titled }) => titled && id !== chatId)
  const newest = named.filter(({ archived }) => !archived).toSorted((one, other) => other.updatedAt - one.updatedAt)
  return {
    recent: newest.slice(0, RECENT_TITLES).map(({ title }) => title),
    // A search finds archived chats too.
    taken: new Set(named.map(({ title }) => nameKey(title))),
  }
}

/** Titles of one key read as the same name. */
export const nameKey = (title: string): string =>
  title
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

export const cappedTitle = (title: string): string => cutAtWord(title.replace(/\s+/g, ' '), TITLE_MAX)

/** The title with the first number that makes it a name of its own. */
export function untakenTitle(title: string, taken: ReadonlySet<string>): string {
  for (let number = 2; ; number++) {
    const numbered = `${cutAtWord(title, TITLE_MAX - 1 - String(number).length)} ${number}`
    if (!taken.has(nameKey(numbered))) return numbered
  }
}
