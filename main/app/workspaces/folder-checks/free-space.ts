import { lstatSync, readdirSync, statSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { freeBytes } from '../../../base/disks/free-bytes.ts'

/** Roughly what opening a workspace writes. */
const NEEDED_TO_OPEN = 1024 * 1024
/** Left free, because a completely full disk causes other problems. */
const LEFT_FREE = 32 * 1024 * 1024

const hasRoomFor = (bytes: number, folder: string) => (freeBytes(folder) ?? Infinity) >= bytes

export const isFull = (folder: string): boolean => !hasRoomFor(NEEDED_TO_OPEN, folder)

/** Returns how many bytes have to be freed before this much can be written to a folder. */
export const bytesLacking = (bytes: number, folder: string): number => Math.max(0, bytes + LEFT_FREE - (freeBytes(folder) ?? Infinity))

/** Whether two folders are on different disks, in which case a move has to copy. */
export function isOtherDisk(one: string, other: string) {
  try {
    return statSync(one).dev !== statSync(other).dev
  } catch {
    // One of the folders is missing, which the move itself will report.
    return false
  }
}

/** Whether the disk of one folder has room for everything in another. */
export function hasRoomToMove(from: string, to: string): boolean {
  return !isOtherDisk(from, to) || hasRoomFor(bytesInSync(from) + LEFT_FREE, to)
}

/** Like `hasRoomToMove`, without blocking the app. */
export async function hasRoomToMoveSoon(from: string, to: string): Promise<boolean> {
  return !isOtherDisk(from, to) || hasRoomFor((await folderSize(from)) + LEFT_FREE, to)
}

/** Returns the size of a folder's contents. Links aren't followed, and unreadable files count as empty. */
export async function folderSize(folder: string): Promise<number> {
  let bytes = 0
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) bytes += await folderSize(place)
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
    // The copy will fail on it too, and report it.
    return 0
  }
}
