import { createHash } from 'node:crypto'
import { lstatSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { asBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import type { LeftBehind } from '../files/finder-placing/trees.ts'
import { copyChecked, isCopyElsewhere } from './copy-checked.ts'

// Moves files and folders while a workspace opens. All functions are synchronous and never overwrite anything.

const RENAME_ATTEMPTS = 20
const RENAME_PAUSE_MS = 100
/** A path. Some names are no valid text and need a buffer. */
type Place = string | Buffer

/** Errors on Windows while another program briefly has a file open. */
const HELD_FOR_A_MOMENT: ReadonlySet<string | undefined> = new Set(['EACCES', 'EBUSY', 'EPERM'])

/** Renames a file. On Windows, tries again while another program, such as a virus scanner, has it open. */
export function renameRetrying(source: Place, target: Place, platform: NodeJS.Platform = process.platform): void {
  for (let attempt = 1; ; attempt++) {
    try {
      return renameSync(source, target)
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      if (platform !== 'win32' || attempt === RENAME_ATTEMPTS || !HELD_FOR_A_MOMENT.has(code)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RENAME_PAUSE_MS)
    }
  }
}

/** The longest name that disks take, less the app's own letters around it. */
const LONGEST_NAME_BYTES = 255 - '.~.moving.gone'.length

/** Returns the temporary name of a copy, so that an unfinished one never has its final name. An interrupted move continues with it. */
export function temporaryCopyOf(target: string): string {
  const name = path.basename(target)
  const fits = Buffer.byteLength(name) <= LONGEST_NAME_BYTES
  return path.join(path.dirname(target), `.~${fits ? name : createHash('sha256').update(name).digest('hex')}.moving`)
}

/**
 * Moves a file or folder as a whole to a free place. To another disk, it is copied and checked, and the original is put below `aside`, to
 * be deleted once the copy is in use. What a folder holds that can't be copied stays where it is, and `onLeft` is called for each such
 * thing, before anything is moved. Without it, or if it throws, nothing is. Returns whether the entry was copied.
 */
export function moveEntrySync(source: Place, target: Place, aside: Place, onLeft?: (left: LeftBehind) => void): boolean {
  mkdirSync(Buffer.from(path.dirname(asBytes(target)), 'latin1'), { recursive: true })
  try {
    renameRetrying(source, target)
    return false
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
  }
  const arriving = Buffer.from(temporaryCopyOf(asBytes(target)), 'latin1')
  const left: LeftBehind[] = []
  const leave = (each: LeftBehind) => {
    onLeft?.(each)
    left.push(each)
  }
  copyChecked(source, arriving, onLeft && leave)
  renameRetrying(arriving, target)
  if (left.length) {
    setAsideAllBut(
      left.map(({ at }) => Buffer.from(at, 'latin1')),
      Buffer.from(source),
      Buffer.from(aside),
    )
    return true
  }
  try {
    setAside(source, aside)
  } catch (error) {
    // If both stayed in place, work could continue in the old one, and the next attempt would take the copy for the newer one.
    renameRetrying(target, arriving)
    throw error
  }
  return true
}

/**
 * Sets aside what a folder holds, except the things below it that have no copy. These are never moved: nobody could move another account's
 * folder back, and after an interruption they would be deleted with the originals.
 */
export function setAsideAllBut(left: readonly Buffer[], source: Buffer, aside: Buffer) {
  const leftIn = Map.groupBy(left, (at) => at.toString('latin1').split('/', 1)[0])
  for (const name of readdirSync(source, 'buffer')) {
    const [from, to] = [source, aside].map((folder) => Buffer.concat([folder, Buffer.from(path.sep), name]))
    const its = leftIn.get(name.toString('latin1'))
    if (!its) setAside(from, to)
    else if (!its.some((at) => at.equals(name))) {
      const inside = its.map((at) => at.subarray(name.length + 1))
      setAsideAllBut(inside, from, to)
    }
  }
}

const CANNOT_SET_ASIDE: ReadonlySet<string | undefined> = new Set(['EROFS', 'EACCES', 'EPERM', 'ENOSPC', 'EDQUOT'])

/** Moves a copied original out of the way, on its own disk. If that disk is full or read-only, leaves it in place. */
export function setAside(source: Place, aside: Place): void {
  try {
    const to = Buffer.from(aside)
    mkdirSync(to.subarray(0, to.lastIndexOf(path.sep)), { recursive: true })
    renameRetrying(source, aside)
  } catch (error) {
    if (!CANNOT_SET_ASIDE.has((error as NodeJS.ErrnoException).code)) throw error
  }
}

type Merging = {
  source: string
  target: string
  aside: string
  /** Called for each entry that stays because its name is taken. */
  onTaken: (left: string, taken: string) => void
  /** Called for each entry that couldn't be moved, and the others are still moved. Without it, the first error ends the move. */
  onFailed?: (left: string, error: unknown) => void
}

/** SQLite's files beside a database, which may hold the newest rows. Beside another database, they would damage it. */
const LOG_ENDINGS = ['-wal', '-shm', '-journal']
export const databaseOf = (name: string) => {
  const ending = LOG_ENDINGS.find((each) => name.endsWith(each))
  return ending && name.slice(0, -ending.length)
}
/** Moves logs before their database. If interrupted, the next attempt moves the database, which then finds its log in the new place. */
export const logsFirst = (names: string[]) => [...names.filter(databaseOf), ...names.filter((name) => !databaseOf(name))]

/** Moves an entry to a place, merging folders that exist in both. Returns whether anything was moved. */
export function mergeEntrySync({ aside, onFailed, onTaken, source, target }: Merging): boolean {
  const there = lstatSync(target, { throwIfNoEntry: false })
  if (!there) {
    moveEntrySync(source, target, aside)
    return true
  }
  if (isCopyElsewhere(source, target)) {
    // An earlier move was interrupted after copying but before setting the original aside.
    setAside(source, aside)
    return true
  }
  if (!there.isDirectory() || !lstatSync(source).isDirectory()) {
    onTaken(source, target)
    return false
  }
  let hasMoved = false
  const left = new Set<string>()
  const failures = new Map<string, unknown>()
  const standing = new Set(readdirSync(target))
  for (const name of logsFirst(readdirSync(source))) {
    const [from, to, gone] = [source, target, aside].map((folder) => path.join(folder, name))
    const failedLog = LOG_ENDINGS.find((ending) => failures.has(name + ending))
    if (failedLog) {
      onFailed?.(from, failures.get(name + failedLog))
      continue
    }
    const isTaken = standing.has(databaseOf(name) ?? '') || LOG_ENDINGS.some((ending) => left.has(name + ending))
    const note = (stayed: string, taken: string) => {
      left.add(name)
      onTaken(stayed, taken)
    }
    try {
      if (isTaken && !isCopyElsewhere(from, to)) note(from, to)
      else if (mergeEntrySync({ aside: gone, onFailed, onTaken: note, source: from, target: to })) hasMoved = true
    } catch (error) {
      if (!onFailed) throw error
      failures.set(name, error)
      onFailed(from, error)
    }
  }
  removeEmptyFolder(source)
  return hasMoved
}

/** Removes a folder if only file managers' own files are left in it. */
export function removeLeftEmpty(folder: string): void {
  const names = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(folder) : []
  if (!names.every(isFileManagerRecord)) return
  for (const name of names) rmSync(path.join(folder, name), { recursive: true, force: true })
  removeEmptyFolder(folder)
}

export function removeEmptyFolder(folder: Place): void {
  try {
    rmdirSync(folder)
  } catch {
    // Something else is still in the folder.
  }
}
