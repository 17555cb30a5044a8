import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { compareNames } from './name-order.ts'

// The content of a folder on this computer, as the main process reads it, and the changes with which windows keep their copies current.

type NamedEntry = {
  /** The name on disk. */
  name: string
  /** The entry's own path, even if it is a link. */
  path: string
  hidden?: true
  /** The number on its disk. Missing for links, which stand for other things. */
  ino?: number
}

export type FolderEntry = NamedEntry & { kind: 'folder'; createdAt: number; modifiedAt: number }

/** A file, or a folder that the system shows as one (`package`). Entries without times couldn't be read. */
export type FileEntry = NamedEntry & {
  kind: 'file'
  /** In milliseconds with fractions, as the file system reports them. They are compared as text with the addresses of files. */
  createdAt?: number
  modifiedAt?: number
  /** When the system last noted a change of the file itself, its name or its rights. Missing for packages. */
  changedAt?: number
  /** In bytes. Missing for packages, like the type. */
  size?: number
  mimeType?: string
  /** The name without an extension that the system hides. */
  displayName?: string
  package?: true
  /** The system's name for this kind of package. */
  typeName?: string
}

export type ComputerEntry = FolderEntry | FileEntry

/** A chat's access to a path, and the folder that gives it. */
export type ComputerAccess = {
  access: 'read-write' | 'read-only'
  /** The path as in the agent's shell. */
  shellPath: string
  root: string
}

type Place = {
  path: string
  /** The path as the person sees it. */
  display: string
}

export type ListedFolder = Place & {
  kind: 'listing'
  /** Missing if the chat can't reach the folder. */
  access?: ComputerAccess
  /** macOS doesn't let the app read the folders of other apps in iCloud Drive. */
  appFoldersLocked?: true
  /** In the order of `compareEntries`. */
  entries: ComputerEntry[]
  /** The number of all entries in the folder. */
  total: number
  /** Only the newest entries are listed, since there are too many. */
  truncated: boolean
}

export type RefusedFolder = Place & {
  kind: 'refused'
  /** The folder is the app's own data, the person's account can't read it, or the system doesn't let the app read it. */
  reason: 'app' | 'account' | 'system'
  package?: true
  /** The parent folder that blocks the access. */
  refusedBy?: string
}

export type FolderListing = ListedFolder | RefusedFolder

/** An event of a live listing: first the whole folder, then its changes. Entries are identified by their paths. */
export type FolderPatch =
  | { kind: 'snapshot'; folder: FolderListing }
  | { kind: 'patch'; head: Omit<ListedFolder, 'entries'>; removed: string[]; upserts: ComputerEntry[] }

/** Sent before a very large folder: its first entries by name, to show until the whole folder has arrived. */
export type FolderTopEvent = { kind: 'top'; folder: ListedFolder }

/**
 * Identifies a thing on disk whatever its name. The number alone doesn't, since a disk gives that of a deleted file to the next new one.
 * Undefined for what is only known by its name.
 */
export const thingKeyOf = ({ createdAt, ino }: { createdAt?: number; ino?: number }): string | undefined =>
  ino === undefined ? undefined : `${ino}:${createdAt}`

/** Sorts only by name, so that an entry stays in place when only its file changes. */
export const compareEntries = (one: ComputerEntry, other: ComputerEntry): number => compareNames(one.name, other.name)

/** How long a window trusts its copy of a folder that it no longer follows. Not at all: it reads the folder again at once. */
export const FOLDER_STALE_MS = 0

/** Returns the change from one reading of a folder to the next, or undefined if they are the same. */
export function diffFolder(previous: FolderListing, next: FolderListing): FolderPatch | undefined {
  if (previous === next) return undefined
  if (previous.kind !== 'listing' || next.kind !== 'listing')
    return deepEqual(previous, next) ? undefined : { kind: 'snapshot', folder: next }
  // The path now leads to another folder.
  if (previous.path !== next.path) return { kind: 'snapshot', folder: next }
  const [start, end] = sameAtEnds(previous.entries as FileEntry[], next.entries as FileEntry[], isSameEntry)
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

/** The fields to compare. Paths are left out, since within a folder they follow from the names. */
const ENTRY_FIELDS = Object.keys({
  modifiedAt: true,
  changedAt: true,
  size: true,
  name: true,
  ino: true,
  kind: true,
  hidden: true,
  createdAt: true,
  mimeType: true,
  displayName: true,
  package: true,
  typeName: true,
} satisfies Record<Exclude<keyof FileEntry, 'path'>, true>) as (keyof FileEntry)[]

const isSameEntry = (one: FileEntry, other: FileEntry) => one === other || ENTRY_FIELDS.every((field) => one[field] === other[field])

/** Returns how many entries are the same at the start and at the end of two readings. In a large folder, these are nearly all. */
export function sameAtEnds<Entry>(
  previous: readonly Entry[],
  next: readonly Entry[],
  isSame: (one: Entry, other: Entry) => boolean = Object.is,
): [start: number, end: number] {
  const most = Math.min(previous.length, next.length)
  let start = 0
  while (start < most && isSame(previous[start], next[start])) start++
  let end = 0
  while (end < most - start && isSame(previous[previous.length - 1 - end], next[next.length - 1 - end])) end++
  return [start, end]
}

/** Returns the folder after an event, or undefined if there is no listing that the event could change. */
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

/** Inserts new entries without sorting a large folder again. */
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

/** Returns the index at which to insert an entry, starting the search at `low`. */
function placeIn(entries: readonly ComputerEntry[], entry: ComputerEntry, low: number): number {
  let high = entries.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (compareEntries(entries[middle], entry) <= 0) low = middle + 1
    else high = middle
  }
  return low
}

/** Returns a new reading of a folder, but reuses the unchanged entries of the earlier one, so that their rows needn't render again. */
export function shareEntries(previous: FolderListing | undefined, next: FolderListing): FolderListing {
  const patch = previous && diffFolder(previous, next)
  return patch ? (applyFolderPatch(previous, patch) ?? next) : (previous ?? next)
}

function headOf(folder: ListedFolder): Omit<ListedFolder, 'entries'> {
  const { entries: _entries, ...head } = folder
  return head
}
