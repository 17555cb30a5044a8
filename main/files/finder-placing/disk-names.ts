import { realpathSync } from 'node:fs'
import { mountOf } from '@tesselwick/workspace/lib/files/mount-table.ts'

/** File systems that have the rules of Windows for names, or can have them. */
const LIKE_WINDOWS = new Set('cifs exfat fuse.gvfsd-fuse fuseblk msdos ntfs ntfs3 smb3 vfat'.split(' '))

/**
 * Why a disk didn't take a name, as the second half of a sentence; undefined if the name wasn't the reason. Ask this after it failed: such
 * disks report a missing file, or something else that misleads.
 */
export function whyNameRefused(folder: string, name: string): string | undefined {
  const [character] = /["*:<>?\\|]/.exec(name) ?? []
  if (character === undefined) return undefined
  try {
    return LIKE_WINDOWS.has(mountOf(realpathSync.native(folder))?.type ?? '') ? `its disk can’t have “${character}” in a name` : undefined
  } catch {
    // The folder is gone, which the caller's own error tells.
    return undefined
  }
}
