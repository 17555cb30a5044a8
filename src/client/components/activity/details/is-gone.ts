import { isDefinedError } from '@orpc/client'
import type { FolderListing } from '../../../../shared/computer-folder-patch.ts'
import { folderOf } from '../../../../shared/host-path.ts'

/** What reading the folder of a file or folder came to. */
type FolderRead = { data?: FolderListing | undefined; error: unknown }

/** Whether that shows that the thing is no longer there. A folder that can't be read, or only in part, doesn't, nor is a drive in one. */
export function isGone(path: string, { data: folder, error }: FolderRead): boolean {
  if (folder?.kind === 'listing')
    return !folder.truncated && folderOf(path) !== path && folder.entries.every(({ path: listed }) => listed !== path)
  return !folder && isDefinedError(error) && (error as { code?: unknown }).code === 'NOT_FOUND'
}
