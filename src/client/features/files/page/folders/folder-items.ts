import {
  compareEntries,
  thingKeyOf,
  type ComputerEntry,
  type FileEntry,
  type FolderListing,
} from '../../../../../shared/computer-folder-patch.ts'
import { isWindows } from '../../../../../shared/os-conventions.ts'
import type { ListingItem } from '../../listing/contracts.ts'
import { pathName, pathParent } from '../../../../common/files/listing/listing-index.ts'
import type { RowPreview } from '../contracts.ts'

type ItemServices = {
  previewOf: (entry: ComputerEntry) => RowPreview
  /** The icon of a folder that has its own. */
  glyphOf: (hostPath: string) => string | undefined
}
/** A folder as read from disk, with its path in the listing. */
type ReadFolder = { prefix: string; folder: FolderListing | undefined }

/**
 * Leaves out folders that were expanded and then deleted or renamed, so that their parent no longer lists them. The folders that lead to
 * the current one stay, because the person can go to a folder that isn't listed.
 */
export function withoutDeletedFolders(folders: readonly ReadFolder[], current: string): readonly ReadFolder[] {
  const read = new Map(folders.map(({ folder, prefix }) => [prefix, folder]))
  const isThere = (prefix: string): boolean => {
    if (current.startsWith(prefix)) return true
    const holder = read.get(pathParent(prefix))
    const isListed = holder?.kind !== 'listing' || holder.truncated || holder.entries.some(({ name }) => name === pathName(prefix))
    return isListed && isThere(pathParent(prefix))
  }
  return folders.filter(({ prefix }) => isThere(prefix))
}

type Made = { entries: readonly ComputerEntry[]; items: readonly ListingItem[] }

/** A name that starts with a dot is hidden, except on Windows, where only the file's attribute counts. */
const isHidden = ({ hidden, name }: ComputerEntry): boolean => hidden ?? (name.startsWith('.') && !isWindows())

const isoOf = (time: number | undefined) => (time === undefined ? undefined : new Date(time).toISOString())

/**
 * Creates rows for the entries of folders. An unchanged entry keeps its row, so that only changes are rendered. A new function from here
 * creates all rows again.
 */
export function createFolderItems({ glyphOf, previewOf }: ItemServices): (folders: readonly ReadFolder[]) => ListingItem[] {
  let made = new Map<string, Made>()

  function itemOf(parentPath: string, entry: ComputerEntry): ListingItem {
    if (entry.kind === 'file') return new FileItem(parentPath, entry, previewOf)
    const { createdAt, modifiedAt, name, path } = entry
    const glyphSrc = glyphOf(path)
    return {
      kind: 'folder',
      key: thingKeyOf(entry),
      path: `${parentPath}${name}/`,
      name,
      parentPath,
      hasChildren: true,
      hidden: isHidden(entry),
      createdAt: isoOf(createdAt),
      updatedAt: isoOf(modifiedAt),
      ...(glyphSrc && { glyphSrc }),
    }
  }

  /** Both lists are in the same order, so a single pass finds the changes. */
  function itemsOf(prefix: string, { entries }: { entries: readonly ComputerEntry[] }): readonly ListingItem[] {
    const before = made.get(prefix) ?? { entries: [], items: [] }
    if (before.entries === entries) return before.items
    let at = 0
    return entries.map((entry) => {
      while (at < before.entries.length && before.entries[at] !== entry && compareEntries(before.entries[at], entry) <= 0) at++
      return before.entries[at] === entry ? before.items[at++] : itemOf(prefix, entry)
    })
  }

  return (folders) => {
    const now = new Map<string, Made>()
    for (const { folder, prefix } of folders)
      if (folder?.kind === 'listing') now.set(prefix, { entries: folder.entries, items: itemsOf(prefix, folder) })
    made = now
    return Array.from(now.values()).flatMap(({ items }) => items)
  }
}

/**
 * A file's row. Only a few rows of a large folder are ever rendered, so values such as URLs are computed when they are first read. Don't
 * copy a row by spreading, because that loses them.
 */
class FileItem implements ListingItem {
  readonly kind = 'file'
  readonly path: string
  readonly name: string
  readonly parentPath: string
  readonly hidden: boolean
  readonly size: number | undefined
  readonly contentType: string | undefined
  readonly displayName: string | undefined
  readonly typeName: string | undefined
  private readonly entry: FileEntry
  private readonly previewOf: ItemServices['previewOf']
  private preview: RowPreview | undefined

  constructor(parentPath: string, entry: FileEntry, previewOf: ItemServices['previewOf']) {
    this.path = parentPath + entry.name
    this.name = entry.name
    this.parentPath = parentPath
    this.hidden = isHidden(entry)
    this.size = entry.size
    this.contentType = entry.mimeType
    this.displayName = entry.displayName
    this.typeName = entry.typeName
    this.entry = entry
    this.previewOf = previewOf
    this.preview = undefined
  }
  get key() {
    return thingKeyOf(this.entry)
  }
  get createdAt() {
    return isoOf(this.entry.createdAt)
  }
  get updatedAt() {
    return isoOf(this.entry.modifiedAt)
  }
  get url() {
    return this.shown.url
  }
  get previewImageUrl() {
    return this.shown.previewImageUrl
  }
  get previewIsIcon() {
    return this.shown.previewIsIcon
  }
  get previewAspectRatio() {
    return this.shown.previewAspectRatio
  }
  private get shown(): RowPreview {
    return (this.preview ??= this.previewOf(this.entry))
  }
}
