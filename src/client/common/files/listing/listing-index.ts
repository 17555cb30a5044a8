import { compareNames } from '../../../../shared/name-order.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'

/** A file or folder in the listing. Paths are relative to the listing's root, and a folder's path ends with a slash. */
export type FileSystemItem = {
  kind: 'folder' | 'file'
  path: string
  name?: string
  parentPath?: string
  /** Identifies the thing itself, whatever its name. */
  key?: string
  createdAt?: string
  updatedAt?: string
  openedAt?: string
  /** Undefined for a folder that the system shows as a single file. */
  size?: number
  contentType?: string
  /** The system's name for its kind. */
  typeName?: string
  hasChildren?: boolean
}
export type FileSystemEntry<Item extends FileSystemItem = FileSystemItem> = Item & { name: string; parentPath: string }

export type FileSystemIndex<Item extends FileSystemItem = FileSystemItem> = {
  folders: ReadonlyMap<string, FileSystemEntry<Item>>
  files: { get: (path: string) => FileSystemEntry<Item> | undefined }
  /** By the folder's path, sorted by name. */
  children: ReadonlyMap<string, readonly FileSystemEntry<Item>[]>
}

export const normalizeFolderPath = (path: string): string => {
  const bare = path.replace(/^\/+|\/+$/g, '')
  return bare && `${bare}/`
}
const withoutSlash = (path: string) => (path.endsWith('/') ? path.slice(0, -1) : path)
export const pathName = (path: string): string => withoutSlash(path).slice(withoutSlash(path).lastIndexOf('/') + 1)
/** The path of the enclosing folder. The root's is empty. */
export const pathParent = (path: string): string => withoutSlash(path).slice(0, withoutSlash(path).lastIndexOf('/') + 1)

type Named = { kind: 'folder' | 'file'; name: string; path: string }
const { foldersFirst } = osConventions().files
/** The order of names, as the system's own file manager has it. */
export function compareEntryNames(left: Named, right: Named): number {
  if (foldersFirst && left.kind !== right.kind) return left.kind === 'folder' ? -1 : 1
  return compareNames(left.name, right.name) || compareNames(left.path, right.path)
}

const made = new WeakMap<FileSystemItem, FileSystemEntry>()
/** Returns the same entry for the same item, however often its folder changes, so that its row doesn't render again. */
export function entryOf<Item extends FileSystemItem>(item: Item): FileSystemEntry<Item> {
  if (isEntry(item)) return item
  const before = made.get(item) as FileSystemEntry<Item> | undefined
  if (before) return before
  const entry = makeEntry(item)
  made.set(item, entry)
  return entry
}
/** Whether an item is already a complete entry. With very many items, a second object for each is noticeable. */
const isEntry = <Item extends FileSystemItem>(item: Item): item is FileSystemEntry<Item> =>
  item.name !== undefined && item.parentPath !== undefined && isInOrder(item.parentPath) && (item.kind === 'file' || isInOrder(item.path))
const isInOrder = (folder: string) => folder === '' || (folder.endsWith('/') && !folder.startsWith('/') && !folder.endsWith('//'))

function makeEntry<Item extends FileSystemItem>(item: Item): FileSystemEntry<Item> {
  const path = item.kind === 'folder' ? normalizeFolderPath(item.path) : item.path
  const parentPath = item.parentPath === undefined ? pathParent(path) : normalizeFolderPath(item.parentPath)
  return { ...item, name: item.name ?? pathName(path), parentPath, path }
}

/** Indexes the items of a listing by path and by folder. Folders that aren't among the items are created for what they contain. */
export function buildFileSystemIndex<Item extends FileSystemItem>(items: readonly Item[]): FileSystemIndex<Item> {
  const folders = new Map<string, FileSystemEntry<Item>>()
  const filesIn = new Map<string, FileSystemEntry<Item>[]>()
  const makeWay = (to: string) => {
    for (let path = to; path && !folders.has(path); path = pathParent(path)) {
      folders.set(path, { kind: 'folder', name: pathName(path), parentPath: pathParent(path), path } as FileSystemEntry<Item>)
    }
  }
  let here: { path: string; files: FileSystemEntry<Item>[] } | undefined
  for (const item of items) {
    // A folder without a date gets one below, which must not change the item itself.
    const entry = item.kind === 'folder' && item.updatedAt === undefined ? makeEntry(item) : entryOf(item)
    const { kind, parentPath, path } = entry
    if (!path) continue
    if (kind === 'folder') folders.set(path, entry)
    if (here?.path !== parentPath) {
      makeWay(parentPath)
      here = { path: parentPath, files: filesIn.get(parentPath) ?? [] }
      filesIn.set(parentPath, here.files)
    }
    if (kind === 'file') here.files.push(entry)
  }

  const children = new Map<string, FileSystemEntry<Item>[]>()
  for (const folder of folders.values()) {
    const siblings = children.get(folder.parentPath)
    if (siblings) siblings.push(folder)
    else children.set(folder.parentPath, [folder])
  }
  for (const [path, files] of filesIn) if (files.length) children.set(path, [...(children.get(path) ?? []), ...files])
  for (const [path, entries] of children) if (!isInNameOrder(entries)) children.set(path, inNameOrder(entries))
  dateFolders(folders, children)
  return { folders, files: { get: finderOf(children) }, children }
}

/** Hosts list large folders in this order already, and then sorting can be skipped. */
const isInNameOrder = (entries: readonly FileSystemEntry[]) =>
  entries.every((entry, at) => at === 0 || compareEntryNames(entries[at - 1], entry) < 0)

/** If several entries have the same path, the last one counts. */
const inNameOrder = <Entry extends FileSystemEntry>(entries: readonly Entry[]): Entry[] =>
  Array.from(new Map(entries.map((entry) => [entry.path, entry])).values()).toSorted(compareEntryNames)

/**
 * Finds a file by its path. The full map is only built when needed, because a folder can change many times before anybody asks for more
 * than a few files.
 */
function finderOf<Entry extends FileSystemEntry>(children: ReadonlyMap<string, readonly Entry[]>) {
  let files: Map<string, Entry> | undefined
  return (path: string): Entry | undefined => {
    const near = placeIn(children.get(pathParent(path)) ?? [], { kind: 'file', name: pathName(path), path })
    if (near?.path === path) return near
    // A file's name may differ from the one in its path, so look through all files.
    files ??= new Map(
      Array.from(children.values())
        .flat()
        .flatMap((entry) => (entry.kind === 'file' ? [[entry.path, entry] as const] : [])),
    )
    return files.get(path)
  }
}

/** The last of the entries that doesn't come after `sought`. */
function placeIn<Entry extends Named>(entries: readonly Entry[], sought: Named): Entry | undefined {
  let [low, high] = [0, entries.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (compareEntryNames(entries[middle], sought) <= 0) low = middle + 1
    else high = middle
  }
  return entries[low - 1]
}

/** A folder without a date gets the date of the newest thing in it. */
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
