import type { ComputerEntry, FolderListing } from '../../../../shared/computer-folder-patch.ts'
import type { ListingItem } from '../../file-system/contracts.ts'
import type { RowPreview } from '../contracts.ts'

type ItemServices = {
  previewOf: (entry: ComputerEntry) => RowPreview
  /** The glyph of a folder that has one of its own. */
  glyphOf: (hostPath: string) => string | undefined
}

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

  function folderItem({ hidden, name, path: hostPath }: ComputerEntry, path: string): ListingItem {
    const glyphSrc = glyphOf(hostPath)
    return { kind: 'folder', path, name, hasChildren: true, ...(hidden && { hidden }), ...(glyphSrc && { glyphSrc }) }
  }
  function fileItem(entry: Extract<ComputerEntry, { kind: 'file' }>, path: string): ListingItem {
    const { displayName, hidden, mimeType, name, size, typeName } = entry
    return {
      kind: 'file',
      path,
      name,
      ...(size !== undefined && { size }),
      ...(mimeType !== undefined && { contentType: mimeType }),
      ...(displayName !== undefined && { displayName }),
      ...(typeName !== undefined && { typeName }),
      ...(hidden && { hidden }),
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
