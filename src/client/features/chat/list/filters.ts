import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { atom } from 'jotai'
import { foldText } from '@tesselwick/shared/folding.ts'
import { wordsOf } from '@tesselwick/shared/word-ranges.ts'

type ChatPlace = 'inbox' | 'drafts' | 'archived'
type ChatTag = 'unread' | 'starred'

export type ChatFilters = {
  place: ChatPlace
  project?: string
  search: string
  tags: readonly ChatTag[]
}
export const NO_FILTERS: ChatFilters = { place: 'inbox', search: '', tags: [] }

/** The column's filters. They last as long as the window. */
export const chatFiltersAtom = atom(NO_FILTERS)

/** The filters of somebody who returns to the chats from elsewhere. A list that is still narrowed would look as if their chats were gone. */
export const filtersOnReturn = ({ project, search }: ChatFilters): ChatFilters => ({
  ...NO_FILTERS,
  search,
  ...(project !== undefined && { project }),
})

/**
 * Splits chats into those that pass the filters and those that only match the search. `said` has chats that also match the search, by what
 * was said in them. `readHere` still counts as unread.
 */
export function filterChats(
  chats: readonly ChatListRow[],
  { place, project, search, tags }: ChatFilters,
  { readHere, said }: { readHere?: ChatId; said?: ReadonlyMap<ChatId, string> } = {},
) {
  const isSearched = search.trim() !== ''
  const named = new Set(isSearched ? chatsWith(search, chats) : chats)
  const found = { shown: [] as ChatListRow[], mentioning: [] as ChatListRow[], elsewhere: [] as ChatListRow[] }
  for (const chat of said?.size ? chats : named) {
    const isNamed = named.has(chat)
    if (chat.isBlank || !(isNamed || said?.has(chat.id))) continue
    const isInPlace = chat.archived === (place === 'archived') && (project === undefined || chat.project === project)
    const fits = isInPlace && tags.every((tag) => chat[tag] || (tag === 'unread' && chat.id === readHere))
    if (fits) (isNamed ? found.shown : found.mentioning).push(chat)
    else if (isSearched) found.elsewhere.push(chat)
  }
  return found
}

/** The heading above chats that match the search but not the filters. */
export function elsewhereHeading({ place, project, tags }: ChatFilters): string {
  if (project !== undefined || tags.length) return 'Other chats'
  return place === 'archived' ? 'Not archived' : 'Archived'
}

type Found = { chats: readonly ChatListRow[]; search: string }
/** The last result for each list. A search that extends the previous one only has to look through that. */
const lastFound = new WeakMap<readonly ChatListRow[], Found>()

/** The chats that have all the words in their title, first or last words. */
export function chatsWith(search: string, chats: readonly ChatListRow[]): readonly ChatListRow[] {
  const last = lastFound.get(chats)
  const among = last && search.startsWith(last.search) ? last.chats : chats
  const words = wordsOf(search)
  const found = among.filter((chat) => words.every((word) => searchedText(chat).includes(word)))
  lastFound.set(chats, { chats: found, search })
  return found
}

const texts = new WeakMap<ChatListRow, string>()
/** Cached for each row, so that a search doesn't prepare the text of ten thousand chats again with every letter. */
function searchedText(chat: ChatListRow): string {
  const known = texts.get(chat)
  if (known !== undefined) return known
  const text = foldText([chat.title, chat.latest?.text, chat.lastReply, chat.lastAsk, chat.firstAsk].join('\n'))
  texts.set(chat, text)
  return text
}

/** The text for an empty list. */
export function emptyLineFor({ place, search, tags }: ChatFilters, chatCount: number, project?: { name: string }): string {
  const words = search.trim()
  if (words) return `No chats match “${words}”`
  if (place === 'drafts') return 'You don’t have any drafts right now'
  if (tags.includes('unread')) return 'You’re all caught up'
  if (tags.includes('starred')) return 'Chats you star will show up here'
  if (place === 'archived') return 'Chats you archive will show up here'
  if (project) return `Chats you file under ${project.name} will show up here`
  return chatCount === 0 ? 'Press New to start a chat' : 'There’s nothing here yet'
}
