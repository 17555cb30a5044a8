import {
  copyFileSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
  type Stats,
} from 'node:fs'
import path from 'node:path'

/** Some file systems store times only to two seconds. */
const SAME_TIME_MS = 2000

/**
 * Copies a file or folder with its times and links, and checks that everything has arrived. After an interruption, call it again to copy
 * the rest. Throws the disk's errors, and keeps what has been copied so far.
 */
export function copyChecked(source: string, target: string): void {
  const stats = lstatSync(source)
  if (stats.isDirectory()) return copyFolder(source, target, stats)
  if (isArrived(stats, source, target)) return
  rmSync(target, { recursive: true, force: true })
  if (stats.isSymbolicLink()) {
    symlinkSync(readlinkSync(source), target)
    lutimesSync(target, stats.atime, stats.mtime)
  } else if (stats.isFile()) {
    copyFileSync(source, target)
    // The time is set last, so that an unfinished file of the right size isn't taken for a complete one.
    utimesSync(target, stats.atime, stats.mtime)
  } else return // Sockets and pipes are useless in another place.
  if (!isArrived(stats, source, target)) throw new Error(`${source} did not arrive whole at ${target}`)
}

function copyFolder(source: string, target: string, { atime, mode, mtime }: Stats) {
  if (!lstatSync(target, { throwIfNoEntry: false })?.isDirectory()) {
    rmSync(target, { force: true })
    mkdirSync(target, { mode: mode | 0o700 })
  }
  const names = readdirSync(source)
  const wanted = new Set(names)
  // Remove files that were deleted from the source since an interrupted copy.
  for (const name of readdirSync(target)) if (!wanted.has(name)) rmSync(path.join(target, name), { recursive: true, force: true })
  for (const name of names) copyChecked(path.join(source, name), path.join(target, name))
  utimesSync(target, atime, mtime)
}

/** Whether the target is a complete copy of this file on another disk. */
export function isCopyElsewhere(source: string, target: string): boolean {
  const stats = lstatSync(source)
  const there = lstatSync(target, { throwIfNoEntry: false })
  return !stats.isDirectory() && there !== undefined && there.dev !== stats.dev && isArrived(stats, source, target)
}

function isArrived(stats: Stats, source: string, target: string): boolean {
  const there = lstatSync(target, { throwIfNoEntry: false })
  if (!there) return false
  if (stats.isSymbolicLink()) return there.isSymbolicLink() && readlinkSync(target) === readlinkSync(source)
  return there.isFile() && there.size === stats.size && Math.abs(there.mtimeMs - stats.mtimeMs) < SAME_TIME_MS
}
