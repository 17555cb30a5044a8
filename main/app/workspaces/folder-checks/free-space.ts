import { lstatSync, readdirSync, statfsSync, statSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'

/** What a workspace writes as it opens. */
const NEEDED_TO_OPEN = 1024 * 1024
/** A disk that is filled to the last byte serves nobody. */
const LEFT_FREE = 32 * 1024 * 1024

/** How many bytes a disk has left for the person, by a folder on it; none where the disk does not tell, as many network drives. */
function freeBytes(folder: string): number | undefined {
  try {
    const { bavail, blocks, bsize } = statfsSync(folder)
    return blocks > 0 ? bavail * bsize : undefined
  } catch {
    // Whoever writes there finds out why.
    return undefined
  }
}

const hasRoomFor = (bytes: number, folder: string) => (freeBytes(folder) ?? Infinity) >= bytes

export const isFull = (folder: string): boolean => !hasRoomFor(NEEDED_TO_OPEN, folder)

/** Whether two folders lie on different disks: what moves between them is copied. */
export function isOtherDisk(one: string, other: string) {
  try {
    return statSync(one).dev !== statSync(other).dev
  } catch {
    // One of them is not there, which the move itself finds out.
    return false
  }
}

/** Whether a folder's disk has room for all that is in another one. */
export function hasRoomToMove(from: string, to: string): boolean {
  return !isOtherDisk(from, to) || hasRoomFor(bytesInSync(from) + LEFT_FREE, to)
}

/** The same without holding up the app. */
export async function hasRoomToMoveSoon(from: string, to: string): Promise<boolean> {
  return !isOtherDisk(from, to) || hasRoomFor((await bytesIn(from)) + LEFT_FREE, to)
}

/** Links are counted as themselves, and what cannot be read as nothing. */
export async function bytesIn(folder: string): Promise<number> {
  let bytes = 0
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) bytes += await bytesIn(place)
    else if (entry.isFile())
      bytes += await lstat(place).then(
        ({ size }) => size,
        () => 0,
      )
  }
  return bytes
}

function bytesInSync(folder: string): number {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    return entries.reduce((bytes, entry) => {
      const place = path.join(folder, entry.name)
      if (entry.isDirectory()) return bytes + bytesInSync(place)
      return bytes + (entry.isFile() ? (lstatSync(place, { throwIfNoEntry: false })?.size ?? 0) : 0)
    }, 0)
  } catch {
    // The copy stumbles over it, too, and says so.
    return 0
  }
}
