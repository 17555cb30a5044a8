import { lstatSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { copyChecked, isCopyElsewhere } from './copy-checked.ts'

// How upgrades move files and folders as a workspace opens: at once, and never over something that is there.

const RENAME_ATTEMPTS = 20
const RENAME_PAUSE_MS = 100
/** What other programs' short looks at a file answer on Windows. */
const HELD_FOR_A_MOMENT: ReadonlySet<string | undefined> = new Set(['EACCES', 'EBUSY', 'EPERM'])

/** Renames, and on Windows tries again while another program, such as a virus scanner, holds the file. */
export function renameRetrying(source: string, target: string, platform: NodeJS.Platform = process.platform): void {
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

/** Under which name a copy comes: half of it never lies under its own. A move that was cut short goes on there. */
export const arrivingAt = (target: string): string => path.join(path.dirname(target), `.~${path.basename(target)}.moving`)

/**
 * Moves a file or folder whole to a place that nothing holds. To another disk it goes as a checked copy, and the source is put
 * aside below `aside`: whoever knows that the copy is in use takes that away. Answers whether it was copied.
 */
export function moveEntrySync(source: string, target: string, aside: string): boolean {
  mkdirSync(path.dirname(target), { recursive: true })
  try {
    renameRetrying(source, target)
    return false
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
  }
  const arriving = arrivingAt(target)
  copyChecked(source, arriving)
  renameRetrying(arriving, target)
  try {
    setAside(source, aside)
  } catch (error) {
    // With both in place, work could go on in the old one, and the next try would take the copy for the newer.
    renameRetrying(target, arriving)
    throw error
  }
  return true
}

const CANNOT_SET_ASIDE: ReadonlySet<string | undefined> = new Set(['EROFS', 'EACCES', 'EPERM', 'ENOSPC', 'EDQUOT'])

/** Puts what was copied out of the way, on its own disk. Where that is full or may only be read, it stays as it is. */
export function setAside(source: string, aside: string): void {
  try {
    mkdirSync(path.dirname(aside), { recursive: true })
    renameRetrying(source, aside)
  } catch (error) {
    if (!CANNOT_SET_ASIDE.has((error as NodeJS.ErrnoException).code)) throw error
  }
}

type Merging = {
  source: string
  target: string
  aside: string
  /** Hears of each entry that stays, since its place is taken. */
  onTaken: (left: string, taken: string) => void
  /** Hears of each entry that could not be moved, and the others still go. Without it, the first one ends the move. */
  onFailed?: (left: string, error: unknown) => void
}

/** What SQLite keeps beside a database: the newest rows may be there alone. Beside another database it would spoil that one. */
const LOG_ENDINGS = ['-wal', '-shm', '-journal']
const databaseOf = (name: string) => {
  const ending = LOG_ENDINGS.find((each) => name.endsWith(each))
  return ending && name.slice(0, -ending.length)
}
/** A move that is cut short goes on with the database, which then finds its log in its new place. */
const logsFirst = (names: string[]) => [...names.filter(databaseOf), ...names.filter((name) => !databaseOf(name))]

/** Moves an entry into a place, and what is in a folder into the folder that is there already. Answers whether anything moved. */
export function mergeEntrySync({ aside, onFailed, onTaken, source, target }: Merging): boolean {
  const there = lstatSync(target, { throwIfNoEntry: false })
  if (!there) {
    moveEntrySync(source, target, aside)
    return true
  }
  if (isCopyElsewhere(source, target)) {
    // The move was cut short between the two.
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

/** Removes a folder in which file managers' own records are all that is left. */
export function removeLeftEmpty(folder: string): void {
  const names = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ? readdirSync(folder) : []
  if (!names.every(isFileManagerRecord)) return
  for (const name of names) rmSync(path.join(folder, name), { recursive: true, force: true })
  removeEmptyFolder(folder)
}

export function removeEmptyFolder(folder: string): void {
  try {
    rmdirSync(folder)
  } catch {
    // Something stayed in it.
  }
}
