import { currentOs, type OperatingSystem } from '../../../../shared/os-conventions.ts'
import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { daysBetween } from '../../../kit/tools/relative-time.ts'
import { entryKindLabel, KIND_GROUPS, kindGroupOf } from './kinds.ts'
import { compareEntryNames, type FileSystemEntry } from './listing-index.ts'

/** `openedAt` is the time when a file was last opened. Folders have none. */
export type SortKey = 'name' | 'kind' | 'size' | 'createdAt' | 'updatedAt' | 'openedAt'
export type FileSystemSort = { key: SortKey; direction: 'asc' | 'desc' }
export type FileSystemGrouping = 'kind' | 'size' | 'createdAt' | 'updatedAt'
/** Lower ranks come first. */
export type FileSystemGroup = { label: string; rank: number }

/** These keys start in descending order: newest or largest first. */
const DOWN_FIRST: ReadonlySet<SortKey> = new Set(['createdAt', 'openedAt', 'size', 'updatedAt'])

/** The sort order after the person chooses a key. Choosing the current key reverses the order. */
export function sortChosen(key: SortKey, before: FileSystemSort): FileSystemSort {
  if (before.key === key) return { key, direction: before.direction === 'asc' ? 'desc' : 'asc' }
  return { key, direction: DOWN_FIRST.has(key) ? 'desc' : 'asc' }
}

const KIND_ORDER = new Intl.Collator(undefined, { sensitivity: 'base' })

/** An entry without a date counts as the oldest. */
const entrySortTimestamp = (entry: FileSystemEntry, key: 'createdAt' | 'updatedAt' | 'openedAt') => Date.parse(entry[key] ?? '') || 0
/** Folders have no size, and come after even an empty file. */
const sizeOf = ({ kind, size = 0 }: FileSystemEntry) => (kind === 'folder' ? -1 : size)

function compareBy(left: FileSystemEntry, right: FileSystemEntry, key: SortKey): number {
  switch (key) {
    case 'name':
      return compareEntryNames(left, right)
    case 'kind':
      return KIND_ORDER.compare(entryKindLabel(left), entryKindLabel(right))
    case 'size':
      return sizeOf(left) - sizeOf(right)
    default:
      return entrySortTimestamp(left, key) - entrySortTimestamp(right, key)
  }
}

/** Entries that compare equal are sorted by name, always in ascending order. */
export function compareEntriesBySort(left: FileSystemEntry, right: FileSystemEntry, { direction, key }: FileSystemSort): number {
  const compared = Math.sign(compareBy(left, right, key))
  return compared === 0 ? compareEntryNames(left, right) : direction === 'asc' ? compared : -compared
}

/**
 * Sorts entries that are already sorted by name. The sort value of each entry is read only once, because a folder can be very large and
 * change all the time.
 */
export function sortEntries<Entry extends FileSystemEntry>(
  entries: readonly Entry[],
  { direction, key }: FileSystemSort,
): readonly Entry[] {
  if (key === 'name') return direction === 'asc' ? entries : entries.toReversed()
  if (key === 'kind') return entries.toSorted((left, right) => compareEntriesBySort(left, right, { direction, key }))
  const valueOf = key === 'size' ? sizeOf : (entry: Entry) => entrySortTimestamp(entry, key)
  const sign = direction === 'asc' ? 1 : -1
  return entries
    .map((entry) => ({ entry, value: valueOf(entry) * sign }))
    .toSorted((left, right) => left.value - right.value)
    .map(({ entry }) => entry)
}

/** Returns a function that gives each entry's group. `now` is the same for all of them. */
export function groupingFor(group: FileSystemGrouping, now = new Date()): (entry: FileSystemEntry) => FileSystemGroup {
  switch (group) {
    case 'kind':
      return (entry) => ({ label: kindGroupOf(entry), rank: KIND_GROUPS.indexOf(kindGroupOf(entry)) })
    case 'size':
      return sizeGroupOf
    default:
      return (entry) => dateGroupOf(entry[group], now)
  }
}

const MONTH_FORMAT = new Intl.DateTimeFormat(displayLocale, { month: 'long' })
const NO_DATE: FileSystemGroup = { label: 'No Date', rank: Infinity }

export function dateGroupOf(value: string | undefined, now: Date): FileSystemGroup {
  const date = new Date(value ?? NaN)
  const days = daysBetween(date, now)
  if (!(days >= 0)) return NO_DATE
  if (days === 0) return { label: 'Today', rank: 0 }
  if (days === 1) return { label: 'Yesterday', rank: 1 }
  if (days <= 8) return { label: 'Previous 7 Days', rank: 2 }
  if (days <= 38) return { label: 'Previous 30 Days', rank: 3 }
  const years = now.getFullYear() - date.getFullYear()
  if (years === 0) return { label: MONTH_FORMAT.format(date), rank: 15 - date.getMonth() }
  return { label: String(date.getFullYear()).padStart(4, '0'), rank: 100 + years }
}

const SIZE_UNITS = ['bytes', 'KB', 'MB', 'GB', 'TB']
const powerOfTen = (power: number) => `${10 ** (power % 3)} ${SIZE_UNITS[Math.floor(power / 3)] ?? 'PB'}`

export function sizeGroupOf({ kind, size = 0 }: Pick<FileSystemEntry, 'kind' | 'size'>): FileSystemGroup {
  if (kind === 'folder') return { label: '--', rank: Infinity }
  if (size < 100) return { label: 'Under 100 bytes', rank: 100 }
  const power = String(Math.floor(size)).length - 1
  return { label: `From ${powerOfTen(power)} to ${powerOfTen(power + 1)}`, rank: -power }
}

/** A size in the format of the system's own file manager. Null without a size. */
export function formatByteSize(size: number | undefined, os: OperatingSystem = currentOs()): string | null {
  if (size === undefined) return null
  const step = os === 'windows' ? 1024 : 1000
  if (size < step) return `${size} bytes`
  let [value, unit] = [size / step, 1]
  while (value >= 1000 && unit < SIZE_UNITS.length - 1) [value, unit] = [value / step, unit + 1]
  const digits = value >= 100 ? 0 : value >= 10 ? 1 : 2
  return `${Number(value.toFixed(digits))} ${SIZE_UNITS[unit]}`
}
