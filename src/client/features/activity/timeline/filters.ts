import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { actionHaystack, type SystemWords } from '../row-words.ts'
import { modelOf, type Entry, type TimelineView, type Turn } from './timeline.ts'
import { turnText, type ModelName } from './turn-row.ts'

/** The filters of the list. */
const SHOWS = ['ai', 'pages', 'files', 'chats'] as const
export type Show = (typeof SHOWS)[number]

export const isShow = (text: unknown): text is Show => SHOWS.some((show) => show === text)

/** The logs to read for a filter. Most filters need only one of them. */
export const viewOf = (show: Show | undefined): TimelineView => (show === undefined || show === 'ai' ? show : 'yours')

const SHOW_OF_KIND: Partial<Record<PersonAction['kind'], Show>> = {
  page: 'pages',
  folder: 'files',
  file: 'files',
  'open-with': 'files',
  edit: 'files',
  move: 'files',
  copy: 'files',
  rename: 'files',
  trash: 'files',
  'new-folder': 'files',
  download: 'files',
  chat: 'chats',
  permission: 'chats',
}

/** The filter that an entry belongs to. Some entries are listed only when no filter is set. */
const showOf = (entry: Entry): Show | undefined => (entry.kind === 'turn' ? 'ai' : SHOW_OF_KIND[entry.action.kind])

type Narrowed = { modelName: ModelName; q: string; show: Show | undefined; words: SystemWords }

/** The entries that match the filter and contain every word of the search. */
export function entriesShown(entries: readonly Entry[], { modelName, q, show, words }: Narrowed): readonly Entry[] {
  const terms = q.toLowerCase().split(/\s+/).filter(Boolean)
  if (!terms.length && !show) return entries
  return entries.filter((entry) => {
    if (show && showOf(entry) !== show) return false
    if (!terms.length) return true
    const texts = entry.kind === 'action' ? actionHaystack(entry.action, words) : turnHaystack(entry.turn, modelName)
    const haystack = texts.join('\n').toLowerCase()
    return terms.every((term) => haystack.includes(term))
  })
}

const turnHaystack = (turn: Turn, modelName: ModelName) => [
  turnText(turn, modelName),
  ...turn.requests.flatMap((request) => [request.chatTitle ?? '', modelOf(request) ?? '']),
]
