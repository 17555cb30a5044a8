import type { ComputerEntry, FileEntry, FolderListing, FolderPatch, FolderTopEvent, ListedFolder } from './computer-folder-patch.ts'
import { joinHostPath } from './host-path.ts'

// Packs a large folder that is sent to a window. Entry by entry, fifty thousand files would be ten megabytes that both sides have to go
// through field by field. In columns of plain text they take a third of that, and the JavaScript engine parses them itself.

/** Smaller folders aren't packed. */
const PACKED_FROM = 500
/** How many entries are packed at a time. In between, the main process can do other work. */
const PART = 5000
/** The only character that can't occur in a name on any system. */
const BETWEEN_NAMES = '/'

type PackedFolder = { kind: 'packed'; head: Omit<ListedFolder, 'entries'>; parts: string[] }
/** The events that a live listing sends. */
type SentFolderPatch = FolderPatch | FolderTopEvent | PackedFolder

/** Each column has one value for each entry. Entries that don't fit are stored whole in `others`, by index. */
const FOLDER = -1
const OTHER = -2
type Columns = {
  names: string
  inos: number[]
  created: number[]
  modified: number[]
  changed: number[]
  /** Or `FOLDER` or `OTHER`, if the entry isn't a plain file. */
  sizes: number[]
  /** Indexes in `typeNames`. */
  types: number[]
  typeNames: string[]
  others: Record<number, Omit<ComputerEntry, 'path'>>
}

export async function packFolder(event: FolderPatch | FolderTopEvent, rest: () => Promise<unknown>): Promise<SentFolderPatch> {
  if (event.kind !== 'snapshot' || event.folder.kind !== 'listing' || event.folder.entries.length < PACKED_FROM) return event
  const { entries, ...head } = event.folder
  const parts: string[] = []
  for (let at = 0; at < entries.length; at += PART) {
    if (at) await rest()
    parts.push(JSON.stringify(columnsOf(entries.slice(at, at + PART))))
  }
  return { kind: 'packed', head, parts }
}

export function unpackFolder(event: SentFolderPatch): FolderPatch | FolderTopEvent {
  if (event.kind !== 'packed') return event
  const entries: ComputerEntry[] = []
  const start = joinHostPath(event.head.path, '-').slice(0, -1)
  for (const part of event.parts) addEntries(entries, start, JSON.parse(part) as Columns)
  const folder: FolderListing = { ...event.head, entries }
  return { kind: 'snapshot', folder }
}

function columnsOf(entries: readonly ComputerEntry[]): Columns {
  const columns: Columns = { names: '', inos: [], created: [], modified: [], changed: [], sizes: [], types: [], typeNames: [], others: {} }
  const types = new Map<string, number>()
  for (const [at, entry] of entries.entries()) {
    const { changedAt = 0, createdAt = 0, ino = 0, mimeType = '', modifiedAt = 0, size = FOLDER } = entry as FileEntry
    const isOther = !isPlain(entry)
    if (!types.has(mimeType)) types.set(mimeType, types.size)
    columns.inos.push(ino)
    columns.created.push(createdAt)
    columns.modified.push(modifiedAt)
    columns.changed.push(changedAt)
    columns.sizes.push(isOther ? OTHER : size)
    columns.types.push(types.get(mimeType)!)
    if (isOther) {
      const { path: _path, ...other } = entry
      columns.others[at] = other
    }
  }
  columns.names = entries.map(({ name }) => name).join(BETWEEN_NAMES)
  columns.typeNames = Array.from(types.keys())
  return columns
}

/** Whether an entry is a folder or a file without special properties. */
function isPlain(entry: ComputerEntry): boolean {
  if (entry.hidden || entry.ino === undefined || entry.createdAt === undefined || entry.modifiedAt === undefined) return false
  if (entry.kind === 'folder') return true
  if (entry.changedAt === undefined || entry.size === undefined || entry.mimeType === undefined) return false
  return entry.displayName === undefined && !entry.package && !entry.typeName
}

function addEntries(entries: ComputerEntry[], start: string, columns: Columns): void {
  const { changed, created, inos, modified, others, sizes, typeNames, types } = columns
  const names = columns.names.split(BETWEEN_NAMES)
  for (let at = 0; at < names.length; at++) {
    const name = names[at]
    const path = start + name
    const ino = inos[at]
    const createdAt = created[at]
    const modifiedAt = modified[at]
    const size = sizes[at]
    if (size >= 0)
      entries.push({ kind: 'file', name, path, ino, createdAt, modifiedAt, changedAt: changed[at], size, mimeType: typeNames[types[at]] })
    else if (size === FOLDER) entries.push({ kind: 'folder', name, path, ino, createdAt, modifiedAt })
    else entries.push({ ...others[at], path } as ComputerEntry)
  }
}
