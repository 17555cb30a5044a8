import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { compareNames } from './name-order.ts'

// A folder of the computer as the main process reads it, and the changes by which windows keep their copy of it.

type NamedEntry = {
  /** The name on disk. */
  name: string
  /** The entry's own path, also where it leads elsewhere. */
  path: string
  hidden?: true
}

export type FolderEntry = NamedEntry & { kind: 'folder'; createdAt: number; modifiedAt: number }

/** A file; a folder that the system shows as one (`package`); or, without times, what could not be looked at. */
export type FileEntry = NamedEntry & {
  kind: 'file'
  /** In milliseconds with their fractions, as the file system tells them: addresses of files are compared with them as text. */
  createdAt?: number
  modifiedAt?: number
  /** In bytes. Like the type, a package has none. */
  size?: number
  mimeType?: string
  /** The name without the extension that the system hides. */
  displayName?: string
  package?: true
  /** What the system calls this kind of package. */
  typeName?: string
}

export type ComputerEntry = FolderEntry | FileEntry

/** What a chat reaches of a path, and by which of its folders. */
export type ComputerAccess = {
  access: 'read-write' | 'read-only'
  /** The path as the agent's shell spells it. */
  shellPath: string
  root: string
}

type Place = {
  path: string
  /** The path as the person reads it. */
  display: string
}

export type ListedFolder = Place & {
  kind: 'listing'
  /** Absent for a folder that the asking chat does not reach. */
  access?: ComputerAccess
  /** macOS keeps the app from the folders that apps have in iCloud Drive. */
  appFoldersLocked?: true
  /** In the order of `compareEntries`. */
  entries: ComputerEntry[]
  /** How many names the folder holds. */
  total: number
  /** There are more than are listed; the newest are. */
  truncated: boolean
}

export type RefusedFolder = Place & {
  kind: 'refused'
  /** It is the app's own data, the person's account may not read it, or the system keeps the app out. */
  reason: 'app' | 'account' | 'system'
  package?: true
  /** The folder above that shuts it off. */
  refusedBy?: string
}

export type FolderListing = ListedFolder | RefusedFolder

/** What a live listing sends: the folder first, and then what differs. Entries are named by their paths. */
export type FolderPatch =
  | { kind: 'snapshot'; folder: FolderListing }
  | { kind: 'patch'; head: Omit<ListedFolder, 'entries'>; removed: string[]; upserts: ComputerEntry[] }

/** Sent before a very large folder: the entries that stand at its top by name, to be shown until it is there. */
export type FolderTopEvent = { kind: 'top'; folder: ListedFolder }

/** By name alone, so that an entry keeps its place when only the file changes. */
export const compareEntries = (one: ComputerEntry, other: ComputerEntry): number => compareNames(one.name, other.name)

/** How long a window takes a folder for current that it no longer follows: whatever it missed is read again at once. */
export const FOLDER_STALE_MS = 0

/** What turns one reading of a folder into the next; nothing when they are alike. */
export function diffFolder(previous: FolderListing, next: FolderListing): FolderPatch | undefined {
  if (previous === next) return undefined
  if (previous.kind !== 'listing' || next.kind !== 'listing')
    return deepEqual(previous, next) ? undefined : { kind: 'snapshot', folder: next }
  // It is another folder, which the asked path now leads to.
  if (previous.path !== next.path) return { kind: 'snapshot', folder: next }
  const [start, end] = sameAtEnds(previous.entries, next.entries)
  const before = new Map(previous.entries.slice(start, previous.entries.length - end).map((entry) => [entry.path, entry]))
  const upserts = next.entries.slice(start, next.entries.length - end).filter((entry) => {
    const known = before.get(entry.path)
    before.delete(entry.path)
    return !known || !isSameEntry(known as FileEntry, entry as FileEntry)
  })
  const removed = Array.from(before.keys())
  const head = headOf(next)
  return upserts.length || removed.length || !deepEqual(headOf(previous), head) ? { kind: 'patch', head, removed, upserts } : undefined
}

/** What makes two entries of one folder the same; their paths follow from their names. */
const ENTRY_FIELDS = Object.keys({
  modifiedAt: true,
  size: true,
  name: true,
  kind: true,
  hidden: true,
  createdAt: true,
  mimeType: true,
  displayName: true,
  package: true,
  typeName: true,
} satisfies Record<Exclude<keyof FileEntry, 'path'>, true>) as (keyof FileEntry)[]

const isSameEntry = (one: FileEntry, other: FileEntry) => one === other || ENTRY_FIELDS.every((field) => one[field] === other[field])

/** How many entries are the same at the start and at the end of two readings: all but a few of a large folder. */
function sameAtEnds(previous: readonly ComputerEntry[], next: readonly ComputerEntry[]): [start: number, end: number] {
  const most = Math.min(previous.length, next.length)
  let start = 0
  while (start < most && isSameEntry(previous[start] as FileEntry, next[start] as FileEntry)) start++
  let end = 0
  while (end < most - start && isSameEntry(previous.at(-1 - end) as FileEntry, next.at(-1 - end) as FileEntry)) end++
  return [start, end]
}

/** The folder after an event; nothing when there is no listing that the event could change. */
export function applyFolderPatch(previous: FolderListing | undefined, event: FolderPatch): FolderListing | undefined {
  if (event.kind === 'snapshot') return event.folder
  if (previous?.kind !== 'listing') return undefined
  const removed = new Set(event.removed)
  const upserts = new Map(event.upserts.map((entry) => [entry.path, entry]))
  const entries: ComputerEntry[] = []
  for (const entry of previous.entries) {
    const changed = upserts.get(entry.path)
    upserts.delete(entry.path)
    if (changed) entries.push(changed)
    else if (!removed.has(entry.path)) entries.push(entry)
  }
  return { ...event.head, entries: withAdded(entries, Array.from(upserts.values())) }
}

/** A large folder is not sorted again for a few new files. */
function withAdded(entries: ComputerEntry[], added: ComputerEntry[]): ComputerEntry[] {
  const merged: ComputerEntry[] = []
  let taken = 0
  for (const entry of added.toSorted(compareEntries)) {
    const at = placeIn(entries, entry, taken)
    for (; taken < at; taken++) merged.push(entries[taken])
    merged.push(entry)
  }
  if (!merged.length) return entries
  for (; taken < entries.length; taken++) merged.push(entries[taken])
  return merged
}

/** Behind all that stand before an entry, from `low` on. */
function placeIn(entries: readonly ComputerEntry[], entry: ComputerEntry, low: number): number {
  let high = entries.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (compareEntries(entries[middle], entry) <= 0) low = middle + 1
    else high = middle
  }
  return low
}

/** A folder that was read again, with the entries that are as before taken from the earlier reading: what is drawn of them holds. */
export function shareEntries(previous: FolderListing | undefined, next: FolderListing): FolderListing {
  const patch = previous && diffFolder(previous, next)
  return patch ? (applyFolderPatch(previous, patch) ?? next) : (previous ?? next)
}

function headOf(folder: ListedFolder): Omit<ListedFolder, 'entries'> {
  const { entries: _entries, ...head } = folder
  return head
}
