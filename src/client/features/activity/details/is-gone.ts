import { isDefinedError } from '@orpc/client'
import type { FolderListing } from '../../../../shared/computer-folder-patch.ts'
import { folderOf } from '../../../../shared/host-path.ts'

/** The result of reading the folder that holds a file or folder. */
type FolderRead = { data?: FolderListing | undefined; error: unknown }

/**
 * Whether the result shows that the file or folder no longer exists. A folder that can't be read, or only in part, proves nothing, and
 * neither does a drive missing from one.
 */
export function isGone(path: string, { data: folder, error }: FolderRead): boolean {
  // The query still holds the listing from before the folder went, so look at the error first.
  if (isDefinedError(error) && (error as { code?: unknown }).code === 'NOT_FOUND') return true
  if (folder?.kind !== 'listing' || folder.truncated || folderOf(path) === path) return false
  return folder.entries.every(({ path: listed }) => listed !== path)
}
