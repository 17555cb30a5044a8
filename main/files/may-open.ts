import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import type { Disk } from './disk/disk.ts'
import { readRefusalOf } from './disk/refusals.ts'

/**
 * Whether the account's rights allow it to read a file, or to look into a folder. Nothing is read for it, which could first have to be
 * downloaded. What is not there is closed to nobody.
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
