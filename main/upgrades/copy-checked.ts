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

/** Disks of other kinds keep times more coarsely: some to two seconds. */
const SAME_TIME_MS = 2000

/**
 * Copies a file or folder with its times and links, and checks that all of it arrived. Called again after it was cut short, it copies
 * what is still missing. Throws what the disk answers; what is there by then stays for the next time.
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
    // Its time comes last: until then a file of the right size is not taken for a whole one.
    utimesSync(target, stats.atime, stats.mtime)
  } else return // A socket or a pipe is of no use in another place.
  if (!isArrived(stats, source, target)) throw new Error(`${source} did not arrive whole at ${target}`)
}

function copyFolder(source: string, target: string, { atime, mode, mtime }: Stats) {
  if (!lstatSync(target, { throwIfNoEntry: false })?.isDirectory()) {
    rmSync(target, { force: true })
    mkdirSync(target, { mode: mode | 0o700 })
  }
  const names = readdirSync(source)
  const wanted = new Set(names)
  // Gone from the source since a copy that was cut short.
  for (const name of readdirSync(target)) if (!wanted.has(name)) rmSync(path.join(target, name), { recursive: true, force: true })
  for (const name of names) copyChecked(path.join(source, name), path.join(target, name))
  utimesSync(target, atime, mtime)
}

/** Whether a file lies on another disk as a whole copy of this one. */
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
