import { closeSync, fstatSync, lstatSync, readSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { rmSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { placeBeside, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import type { JudgedFile } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { codeOf, NO_FOLLOW, openFileNow, READ_FLAGS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { renameOver, replaceByCopy, replaceFile, type ReplaceOptions } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { exchange, isOpenToWrite, reachesSystem } from '../system-calls.ts'
import { keepingTrack } from './identity.ts'

// People, their programs and agents write in the same files, and each replaces what it has read. However late one looks, somebody else can
// still save before the file is replaced. So the new file and the old one change places in a single step, and what was replaced is looked at
// once more. If that isn't what was read, it gets its place back.

type Replacing = Omit<ReplaceOptions, 'put'> & {
  /** Whether an open file still holds what the next version was made from. Synchronous, so that nobody can save after it has agreed. */
  isAsRead: (file: number) => boolean
  /** Called in the same moment in which the file was replaced. */
  onReplaced?: () => void
}

/**
 * Replaces a file by its next version, unless somebody else has saved it since it was read: then it returns false, and their version stays.
 * Rejects with EBUSY if another program keeps the file open to write, because it would go on with the old one. Where files can't be
 * exchanged, it only looks right before. With `mayReplace`, that decides then, and also whether a missing file is made.
 */
export async function replaceRead(place: Place, next: Uint8Array | JudgedFile, replacing: Replacing): Promise<boolean> {
  const { isAsRead, mayReplace = () => isStill(place, isAsRead), onReplaced, ...options } = replacing
  const closedUntil = performance.now() + SAVED_WITHIN_MS
  async function put(temporary: string): Promise<boolean> {
    const aside = placeBeside(place, path.basename(temporary))
    for (;;) {
      const found = reachesSystem() ? tryExchange(aside, place, { isAsRead, mayReplace }) : 'none'
      const isReplaced = found === 'replaced' || (found === 'none' && (await renameOver(temporary, place.at, mayReplace)))
      if (isReplaced) onReplaced?.()
      if (found !== 'being written') return isReplaced
      if (performance.now() > closedUntil) throw withCode('EBUSY', `${place.real} is open in another program`)
      await pause(1)
    }
  }
  return keepingTrack(place.at, () =>
    next instanceof Uint8Array ? replaceFile(place, next, { ...options, put }) : replaceByCopy(place, next, { ...options, put }),
  )
}

/** Whether there is still a file that is as it was read. */
export function isStill({ at }: Place, isAsRead: Replacing['isAsRead']): boolean {
  let file: number | undefined
  try {
    file = openFileNow(at, READ_FLAGS | NO_FOLLOW)
    return isAsRead(file)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false
    throw error
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** For `isAsRead`: whether a file holds exactly these bytes. */
export const holds =
  (bytes: Uint8Array) =>
  (file: number): boolean => {
    if (fstatSync(file).size !== bytes.length) return false
    const found = Buffer.allocUnsafe(bytes.length)
    return readSync(file, found, 0, found.length, 0) === found.length && found.equals(bytes)
  }

/** Whoever has a file open to write for longer than this isn't just saving it. */
const SAVED_WITHIN_MS = 50

/** What disks answer that can't exchange files. */
const CANNOT = new Set(['EINVAL', 'ENOSYS', 'ENOTSUP'])

/** Returns "none" if there is no file that can be exchanged. */
function tryExchange(aside: Place, place: Place, { isAsRead, mayReplace }: Pick<Required<Replacing>, 'isAsRead' | 'mayReplace'>) {
  let file: number | undefined
  try {
    file = openFileNow(place.at, READ_FLAGS | NO_FOLLOW)
    if (isOpenToWrite(file)) return 'being written'
    // Usually spares the exchange. What counts is the look after it.
    if (!mayReplace()) return 'changed'
    // In this order, those who follow the folder hear last that the file is there. After the other, GNOME’s Files no longer shows it.
    exchange(place.at, aside.at)
    let isSame = false
    try {
      if (isOpenToWrite(file)) return 'being written'
      isSame = fstatSync(file).ino === lstatSync(aside.at).ino && isAsRead(file)
    } finally {
      if (!isSame) exchange(place.at, aside.at)
    }
    // At once, or whoever looks for the old file could take it for moved.
    if (isSame) rmSync(aside.at, { force: true })
    return isSame ? 'replaced' : 'changed'
  } catch (error) {
    if (file === undefined ? codeOf(error) === 'ENOENT' : CANNOT.has(codeOf(error) ?? '')) return 'none'
    throw error
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
