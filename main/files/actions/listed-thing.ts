import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { thingKeyOf } from '../../../src/shared/computer-folder-patch.ts'
import { diskOf, keepsFileNumbers } from '../../base/disks/mounts.ts'
import { findAround } from '../../base/files/found-by-identity.ts'
import { FileActionError } from './services.ts'

/** What a window has listed at a path. `key` is that of `thingKeyOf`. It was chosen at a time in milliseconds, or else just now. */
export type ListedThing = { path: string; key?: string | undefined; chosenAt?: number | undefined }

const JUST_NOW_MS = 10_000

/**
 * Finds out where a listed thing is now. Another program may have renamed it since, and given its name to another thing, or have saved it as a
 * new file under its name. Throws if it is gone and something older has its name.
 */
export async function placeOfListed({ chosenAt = Date.now() - JUST_NOW_MS, key, path: listed }: ListedThing): Promise<string> {
  const isIt = async (at: string) => {
    const there = await lstat(at).catch(() => undefined)
    return there !== undefined && thingKeyOf({ ino: there.ino, createdAt: there.birthtimeMs }) === key
  }
  if (key === undefined || (await isIt(listed)) || !keepsFileNumbers(diskOf(path.dirname(listed)))) return listed
  const found = await findAround({ was: listed }, isIt)
  if (found !== undefined) return found
  const there = await lstat(listed).catch(() => undefined)
  if (there && !there.isSymbolicLink() && there.birthtimeMs < chosenAt)
    throw new FileActionError('FILE_SYSTEM_ERROR', `“${path.basename(listed)}” isn’t there any more. Something else has its name now.`)
  return listed
}
