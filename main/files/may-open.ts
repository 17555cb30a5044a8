import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import type { Disk } from './disk/disk.ts'
import { readRefusalOf } from './disk/refusals.ts'

/**
 * Whether the account may read a file or look into a folder. Reads nothing, since the file might have to be downloaded first. A missing
 * file counts as open.
 */
export async function mayOpen(at: string, disk: Disk): Promise<boolean> {
  try {
    const { kind } = await disk.look('examine', { at })
    await access(at, kind === 'folder' ? constants.R_OK | constants.X_OK : constants.R_OK)
    return true
  } catch (error) {
    return readRefusalOf(error) !== 'account'
  }
}
