import { isDefinedError } from '@orpc/client'
import type { FolderListing } from '../../../../shared/computer-folder-patch.ts'
import { folderOf } from '../../../../shared/host-path.ts'

/** What reading the folder of a file or folder came to. */
type FolderRead = { data?: FolderListing | undefined; error: unknown }

/** Whether that shows that the thing is no longer there. A folder that can't be read, or only in part, doesn't, nor is a drive in one. */
export function isGone(path: string, { data: folder, error }: FolderRead): boolean {
  // What was read of a folder before it went stays at hand.
  if (isDefinedError(error) && (error as { code?: unknown }).code === 'NOT_FOUND') return true
  if (folder?.kind !== 'listing' || folder.truncated || folderOf(path) === path) return false
  return folder.entries.every(({ path: listed }) => listed !== path)
}
