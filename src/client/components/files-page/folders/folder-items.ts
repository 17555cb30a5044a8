import type { ComputerEntry, FolderListing } from '../../../../shared/computer-folder-patch.ts'
import { isWindows } from '../../../../shared/os-conventions.ts'
import type { ListingItem } from '../../file-system/contracts.ts'
import type { RowPreview } from '../contracts.ts'

type ItemServices = {
  previewOf: (entry: ComputerEntry) => RowPreview
  /** The glyph of a folder that has one of its own. */
  glyphOf: (hostPath: string) => string | undefined
}

/** A name that begins with a dot is hidden everywhere but on Windows, whose file manager goes by a mark alone. */
const isHidden = ({ hidden, name }: ComputerEntry) => hidden || (name.startsWith('.') && !isWindows())

const isoOf = (time: number | undefined) => (time === undefined ? undefined : new Date(time).toISOString())

/**
 * Rows for the entries of folders. An entry that stays the same keeps its row, so that only what changed is drawn anew; a new maker
 * makes them all again.
 */
export function createFolderItems({ glyphOf, previewOf }: ItemServices) {
  const made = new WeakMap<ComputerEntry, ListingItem>()
  function itemOf(prefix: string, entry: ComputerEntry): ListingItem {
    const path = prefix + entry.name + (entry.kind === 'folder' ? '/' : '')
    const before = made.get(entry)
    if (before?.path === path) return before
    const item = { ...datesOf(entry), ...(entry.kind === 'folder' ? folderItem(entry, path) : fileItem(entry, path)) }
    made.set(entry, item)
    return item
  }

  function folderItem(entry: ComputerEntry, path: string): ListingItem {
    const { name, path: hostPath } = entry
    const glyphSrc = glyphOf(hostPath)
    return { kind: 'folder', path, name, hasChildren: true, ...(isHidden(entry) && { hidden: true }), ...(glyphSrc && { glyphSrc }) }
  }
  function fileItem(entry: Extract<ComputerEntry, { kind: 'file' }>, path: string): ListingItem {
    const { displayName, mimeType, name, size, typeName } = entry
    return {
      kind: 'file',
      path,
      name,
      ...(size !== undefined && { size }),
      ...(mimeType !== undefined && { contentType: mimeType }),
      ...(displayName !== undefined && { displayName }),
      ...(typeName !== undefined && { typeName }),
      ...(isHidden(entry) && { hidden: true }),
      ...previewOf(entry),
    }
  }
  return (prefix: string, folder: FolderListing | undefined): ListingItem[] =>
    folder?.kind === 'listing' ? folder.entries.map((entry) => itemOf(prefix, entry)) : []
}

function datesOf({ createdAt, modifiedAt }: ComputerEntry): Pick<ListingItem, 'createdAt' | 'updatedAt'> {
  return {
    ...(createdAt !== undefined && { createdAt: isoOf(createdAt)! }),
    ...(modifiedAt !== undefined && { updatedAt: isoOf(modifiedAt)! }),
  }
}
