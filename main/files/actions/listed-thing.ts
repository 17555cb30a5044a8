import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { thingKeyOf } from '../../../src/shared/computer-folder-patch.ts'
import { diskOf, keepsFileNumbers } from '../../base/disks/mounts.ts'
import { findAround } from '../../base/files/found-by-identity.ts'

/** What a window has listed at a path. `key` is that of `thingKeyOf`. */
export type ListedThing = { path: string; key?: string | undefined }

/**
 * Finds out where a listed thing is now. Another program may have renamed it since, and given its name to another thing. If it is nowhere in
 * the folder, it was probably saved as a new file, which is at the same path.
 */
export async function placeOfListed({ key, path: listed }: ListedThing): Promise<string> {
  const isIt = async (at: string) => {
    const there = await lstat(at).catch(() => undefined)
    return there !== undefined && thingKeyOf({ ino: there.ino, createdAt: there.birthtimeMs }) === key
  }
  if (key === undefined || (await isIt(listed)) || !keepsFileNumbers(diskOf(path.dirname(listed)))) return listed
  return (await findAround({ was: listed }, isIt)) ?? listed
}
