/*
 * Lists the choices for sorting and grouping, in the order in which the view menu shows them.
 */
import type { FileSystemGrouping, SortKey } from '../../../common/files/listing/sorting.ts'

/**
 * The menu leaves out entries with `recentsOnly` unless it is showing Recents.
 */
export const SORT_BY: readonly { key: SortKey; label: string; recentsOnly?: true }[] = [
  { key: 'name', label: 'Name' },
  { key: 'openedAt', label: 'Date last opened', recentsOnly: true },
  { key: 'updatedAt', label: 'Date modified' },
  { key: 'createdAt', label: 'Date created' },
  { key: 'kind', label: 'Kind' },
  { key: 'size', label: 'Size' },
]

/**
 * `null` turns grouping off.
 */
export const GROUP_BY: readonly { group: FileSystemGrouping | null; label: string }[] = [
  { group: null, label: 'None' },
  { group: 'updatedAt', label: 'Date modified' },
  { group: 'createdAt', label: 'Date created' },
  { group: 'kind', label: 'Kind' },
  { group: 'size', label: 'Size' },
]
