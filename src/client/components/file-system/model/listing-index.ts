import { compareNames } from '../../../../shared/name-order.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'

/** A file or folder handed to the listing. Paths are from the listing's root, and a folder's ends with a slash. */
export type FileSystemItem = {
  kind: 'folder' | 'file'
  path: string
  name?: string
  parentPath?: string
  /** A file's identity, by which rows are kept. */
  key?: string
  createdAt?: string
  updatedAt?: string
  openedAt?: string
  /** None for a folder that the system shows as one file. */
  size?: number
  contentType?: string
  /** What the system calls its kind. */
  typeName?: string
  hasChildren?: boolean
}
export type FileSystemEntry<Item extends FileSystemItem = FileSystemItem> = Item & { name: string; parentPath: string }

export type FileSystemIndex<Item extends FileSystemItem = FileSystemItem> = {
  folders: ReadonlyMap<string, FileSystemEntry<Item>>
  files: ReadonlyMap<string, FileSystemEntry<Item>>
  /** By the folder's path, in the order of names. */
  children: ReadonlyMap<string, readonly FileSystemEntry<Item>[]>
}

export const normalizeFolderPath = (path: string): string => {
  const bare = path.replace(/^\/+|\/+$/g, '')
  return bare && `${bare}/`
}
const withoutSlash = (path: string) => (path.endsWith('/') ? path.slice(0, -1) : path)
export const pathName = (path: string): string => withoutSlash(path).slice(withoutSlash(path).lastIndexOf('/') + 1)
/** The enclosing folder's path; the root's is empty. */
export const pathParent = (path: string): string => withoutSlash(path).slice(0, withoutSlash(path).lastIndexOf('/') + 1)

type Named = { kind: 'folder' | 'file'; name: string; path: string }
const { foldersFirst } = osConventions().files
/** The order of names, as the system's own file manager has it. */
export function compareEntryNames(left: Named, right: Named): number {
  if (foldersFirst && left.kind !== right.kind) return left.kind === 'folder' ? -1 : 1
  return compareNames(left.name, right.name) || compareNames(left.path, right.path)
}

const known = new WeakMap<FileSystemItem, FileSystemEntry>()
/** The same entry for the same item, however often its folder changes: what is drawn of it is then left alone. */
function entryOf<Item extends FileSystemItem>(item: Item, path: string): FileSystemEntry<Item> {
  const before = known.get(item) as FileSystemEntry<Item> | undefined
  if (before) return before
  const entry = makeEntry(item, path)
  known.set(item, entry)
  return entry
}
function makeEntry<Item extends FileSystemItem>(item: Item, path: string): FileSystemEntry<Item> {
  const parentPath = item.parentPath === undefined ? pathParent(path) : normalizeFolderPath(item.parentPath)
  const entry = { ...item, name: item.name ?? pathName(path), parentPath, path }
  return item.kind === 'file' ? { ...entry, key: item.key ?? path } : entry
}

/** The items of a listing by path and by folder. Folders that no item names are made on the way to what lies in them. */
export function buildFileSystemIndex<Item extends FileSystemItem>(items: readonly Item[]): FileSystemIndex<Item> {
  const folders = new Map<string, FileSystemEntry<Item>>()
  const files = new Map<string, FileSystemEntry<Item>>()
  const makeWay = (to: string) => {
    for (let path = to; path && !folders.has(path); path = pathParent(path)) {
      folders.set(path, { kind: 'folder', name: pathName(path), parentPath: pathParent(path), path } as FileSystemEntry<Item>)
    }
  }
  for (const item of items) {
    const path = item.kind === 'folder' ? normalizeFolderPath(item.path) : item.path
    if (!path) continue
    if (item.kind === 'file') files.set(path, entryOf(item, path))
    else folders.set(path, item.updatedAt === undefined ? makeEntry(item, path) : entryOf(item, path))
    if (!folders.has(pathParent(path))) makeWay(pathParent(path))
  }

  const children = new Map<string, FileSystemEntry<Item>[]>()
  for (const entry of [...folders.values(), ...files.values()]) {
    const siblings = children.get(entry.parentPath)
    if (siblings) siblings.push(entry)
    else children.set(entry.parentPath, [entry])
  }
  for (const siblings of children.values()) siblings.sort(compareEntryNames)
  dateFolders(folders, children)
  return { folders, files, children }
}

/** A folder without a date of its own is as old as the newest thing in it. */
function dateFolders(folders: Map<string, FileSystemEntry>, children: Map<string, FileSystemEntry[]>): void {
  const undated = Array.from(folders.values()).filter(({ updatedAt }) => updatedAt === undefined)
  for (const folder of undated.toSorted((one, other) => other.path.length - one.path.length)) {
    let newest = -Infinity
    for (const { createdAt, updatedAt = createdAt } of children.get(folder.path) ?? []) {
      const time = updatedAt === undefined ? NaN : Date.parse(updatedAt)
      if (!(time > newest)) continue
      newest = time
      folder.updatedAt = updatedAt
    }
  }
}
