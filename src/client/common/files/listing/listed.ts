import { foldText } from '@tesselwick/shared/folding.ts'
import { nameSearch } from '../../../../shared/name-search.ts'
import { kindGroupOf, type KindGroup } from './kinds.ts'
import { compareEntryNames, type FileSystemEntry, type FileSystemIndex, type FileSystemItem } from './listing-index.ts'
import { groupingFor, sortEntries, type FileSystemGroup, type FileSystemGrouping, type FileSystemSort } from './sorting.ts'

type Listable = FileSystemItem & { hidden?: boolean }
export type ListingSearch = { text: string; kinds: readonly KindGroup[] }

type Wanted<Entry> = {
  sort: FileSystemSort
  group: FileSystemGrouping | null
  showsHidden: boolean
  search: ListingSearch
  /** Whether a search also finds folders that contain a match. */
  looksInside: boolean
  /** The path of an entry that stays visible during any search, along with the folders above it. */
  keeps: string | null
  /** The row being renamed, as it was at the start. It keeps its position, whatever happens to the file. */
  edited: Entry | undefined
  /** The row whose name is being typed. It stays even if its file is gone, or the next keys would act on other files. */
  held?: Entry | undefined
}

type Listed<Entry> = {
  childrenOf: (folder: string) => readonly Entry[]
  /** Whether a search shows a folder only for what it has found inside. */
  isHeading: (entry: Entry) => boolean
  groupOf?: (entry: Entry) => FileSystemGroup
}

export const isSearching = ({ kinds, text }: ListingSearch): boolean => text.trim() !== '' || kinds.length > 0

/** The visible entries of each folder, in order. A folder is computed only when it is requested. */
export function createListed<Item extends Listable>(
  index: FileSystemIndex<Item>,
  wanted: Wanted<FileSystemEntry<Item>>,
): Listed<FileSystemEntry<Item>> {
  type Entry = FileSystemEntry<Item>
  const { edited, group, held, showsHidden, sort } = wanted
  const groupOf = group === null ? undefined : groupingFor(group)
  const isMatch = isSearching(wanted.search) ? matcherOf(wanted.search) : undefined
  const isFound = isMatch && finderOf(index, wanted, isMatch)
  const known = new Map<string, readonly Entry[]>()

  const withHeld = (entries: readonly Entry[], folder: string): readonly Entry[] => {
    if (held?.parentPath !== folder || entries.some(({ path }) => path === held.path)) return entries
    const below = entries.findIndex((entry) => compareEntryNames(entry, held) > 0)
    return entries.toSpliced(below < 0 ? entries.length : below, 0, held)
  }
  const list = (folder: string): readonly Entry[] => {
    const all = withHeld(index.children.get(folder) ?? [], folder)
    const shown = all.filter((entry) => (showsHidden || !entry.hidden) && (!isFound || isFound(entry)))
    const entries = shown.length === all.length ? all : shown
    // Sorting by name uses the current entry. Any other order uses the entry as it was when renaming began, so that the row keeps its
    // position.
    const now = edited && sort.key !== 'name' ? entries.find(({ path }) => path === edited.path) : undefined
    const sorted = now ? sortEntries(entries.with(entries.indexOf(now), edited!), sort) : sortEntries(entries, sort)
    const ordered = now ? sorted.with(sorted.indexOf(edited!), now) : sorted
    if (!groupOf) return ordered
    return ordered
      .map((entry) => ({ entry, rank: groupOf(entry === now ? edited! : entry).rank }))
      .toSorted((left, right) => (left.rank === right.rank ? 0 : left.rank - right.rank))
      .map(({ entry }) => entry)
  }
  return {
    ...(groupOf && { groupOf }),
    isHeading: (entry) => isMatch !== undefined && entry.kind === 'folder' && !isMatch(entry),
    childrenOf(folder) {
      const before = known.get(folder)
      if (before) return before
      const entries = list(folder)
      known.set(folder, entries)
      return entries
    },
  }
}

type Matcher = (entry: FileSystemEntry<FileSystemItem>) => boolean

/** Whether an entry itself is what a search looks for. */
function matcherOf({ kinds: wanted, text }: ListingSearch): Matcher {
  const { mayHold } = nameSearch(text)
  const kinds = new Set<KindGroup>(wanted)
  return (entry) => (!kinds.size || kinds.has(kindGroupOf(entry))) && mayHold(foldText(entry.name))
}

function finderOf<Item extends Listable>(
  { children }: FileSystemIndex<Item>,
  { keeps, looksInside, showsHidden }: Wanted<FileSystemEntry<Item>>,
  isMatch: Matcher,
): (entry: FileSystemEntry<Item>) => boolean {
  const isFound = (entry: FileSystemEntry<Item>): boolean => {
    if (!showsHidden && entry.hidden) return false
    if (isMatch(entry)) return true
    if (entry.kind !== 'folder') return false
    return (keeps?.startsWith(entry.path) ?? false) || (looksInside && (children.get(entry.path) ?? []).some(isFound))
  }
  return isFound
}
