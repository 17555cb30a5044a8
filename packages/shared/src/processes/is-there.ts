import { lstatSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { attempt } from '../attempt.ts'

/** Whether something is at a path, even a broken link. Not if a part of the path is a file or may not be looked into. */
export const isThere = (place: string): boolean => attempt(() => lstatSync(place, { throwIfNoEntry: false })) !== undefined

/** The same, but throws if it can't be told. */
export async function isThereForSure(place: string): Promise<boolean> {
  try {
    await lstat(place)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}
