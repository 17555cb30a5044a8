import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  ftruncateSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  openSync,
  readdirSync,
  readlinkSync,
  readSync,
  symlinkSync,
  utimesSync,
  writeSync,
  type BigIntStats,
} from 'node:fs'
import path from 'node:path'
import { holdUnlinked, namedAs, removeHeld, type HeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW, pathOfOpen, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { PLACING_PREFIX, UNDONE_PREFIX } from '../actions/passing-names.ts'

// Work on whole folders, at once and in a thread of its own (`tree-work.ts`). Names are read as bytes: a disk may hold some that are
// no text, and a copy without them would not be whole.

/** What a thing holds, itself included. */
export type Measure = { bytes: number; files: number; folders: number; links: number }

const SEPARATOR = Buffer.from('/')
const below = ({ at }: HeldFolder, name: Buffer) => Buffer.concat([Buffer.from(at('')), SEPARATOR, name])
const PERMISSIONS = 0o7777

const PASSING = [PLACING_PREFIX, UNDONE_PREFIX].map((prefix) => Buffer.from(prefix))
/**
 * Without what the app itself is working on: a folder can be copied while something is copied into it, and can hold its own copy where
 * a part of it is mounted elsewhere.
 */
const namesIn = ({ at }: HeldFolder) =>
  readdirSync(at(''), 'buffer').filter((name) => !PASSING.some((prefix) => name.subarray(0, prefix.length).equals(prefix)))

/**
 * Copies a thing to a name that nothing has: links as they are written, with times and permissions. Throws at the first thing that
 * can't be copied, and leaves what it made to the caller. What is swapped for a link meanwhile is neither read nor written.
 */
export const copyTree = ({ from, to }: { from: string; to: string }): void => copyThing(Buffer.from(from), Buffer.from(to))

function copyThing(from: Buffer, to: Buffer): void {
  const found = lstatSync(from, { bigint: true })
  if (found.isDirectory()) return copyFolder(from, to, found)
  if (found.isSymbolicLink()) {
    symlinkSync(readlinkSync(from, 'buffer'), to)
    return asFarAsKept(() => lutimesSync(to, ...timesOf(found)))
  }
  // Reading a pipe would wait for whoever writes into it.
  if (!found.isFile()) throw failure('ENOTSUP', from)
  copyBytes(from, to, found)
  // A file may grow or shrink while it is copied. One that did neither is copied whole.
  if (lstatSync(to, { bigint: true }).size !== found.size && lstatSync(from, { bigint: true }).size === found.size)
    throw failure('EIO', from)
  asFarAsKept(() => utimesSync(to, ...timesOf(found)))
}

/** A thread ends only between two calls, and the app with it: in a longer one, a quit would wait for a whole film. */
const AT_ONCE_BYTES = 256 * 1024 * 1024
const PART_BYTES = 8 * 1024 * 1024
/** Node.js's own copy never ends for a file that gets shorter meanwhile: it waits for the bytes that are gone. */
const COPY_CAN_HANG = process.platform === 'linux'
/** In which a file tells what it takes of its disk. */
const BLOCK_BYTES = 512n

function copyBytes(from: Buffer, to: Buffer, { blocks, mode, size }: BigIntStats): void {
  const source = openSync(from, READ_FLAGS | NO_FOLLOW)
  try {
    const opened = pathOfOpen(source, from)
    if (size <= AT_ONCE_BYTES && !COPY_CAN_HANG) return copyFileSync(opened, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    // Copies nothing at all where the disk lets two files share their bytes. For a small one, to ask takes longer than to copy.
    if (size > PART_BYTES)
      try {
        return copyFileSync(opened, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE)
      } catch {
        // This disk does not.
      }
    const copy = openSync(to, 'wx', 0o600)
    try {
      const part = Buffer.allocUnsafe(Math.min(Number(size), PART_BYTES))
      // The disk of a virtual computer, say, most of which was never written and takes no room.
      const gap = blocks * BLOCK_BYTES < size ? Buffer.alloc(part.length) : undefined
      let end = 0
      // Not further than it went: a log can grow faster than it is copied.
      for (let read = -1; end < size && read !== 0; end += read) {
        read = readSync(source, part, 0, Math.min(Number(size) - end, PART_BYTES), end)
        if (gap?.subarray(0, read).equals(part.subarray(0, read))) continue
        for (let written = 0; written < read;) written += writeSync(copy, part, written, read - written, end + written)
      }
      ftruncateSync(copy, end)
      asFarAsKept(() => fchmodSync(copy, Number(mode) & PERMISSIONS))
    } finally {
      closeSync(copy)
    }
  } finally {
    closeSync(source)
  }
}

function copyFolder(from: Buffer, to: Buffer, found: BigIntStats): void {
  mkdirSync(to, { mode: 0o700 })
  using source = holdUnlinked(from)
  using target = holdUnlinked(to)
  try {
    for (const name of namesIn(source)) copyThing(below(source, name), below(target, name))
  } catch (error) {
    throw namedAs(namedAs(error, source.at(''), from.toString()), target.at(''), to.toString())
  }
  asFarAsKept(() => chmodSync(to, Number(found.mode) & PERMISSIONS))
  asFarAsKept(() => utimesSync(to, ...timesOf(found)))
}

/** Sets what a disk may not keep: sticks, cameras and shares refuse some permissions or times even to who made the file. */
function asFarAsKept(set: () => void): void {
  try {
    set()
  } catch (error) {
    if (!['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'].includes(codeOf(error) ?? '')) throw error
  }
}

const timesOf = ({ atimeNs, mtimeNs }: BigIntStats) => [timeOf(atimeNs), timeOf(mtimeNs)] as const

/** In seconds, with their fractions. Node.js takes a number below 0 for now, and a date before 1970 as it is. */
const timeOf = (ns: bigint): number | Date => (ns < 0n ? new Date(Number(ns) / 1e6) : Number(ns) / 1e9)

const failure = (code: string, at: Buffer) => Object.assign(new Error(`${code}: copy '${at.toString()}'`), { code, path: at.toString() })

export function measureTree({ at }: { at: string }): Measure {
  const total = { bytes: 0, files: 0, folders: 0, links: 0 }
  add(Buffer.from(at), total)
  return total
}

function add(at: Buffer, total: Measure): void {
  const found = lstatSync(at)
  if (found.isSymbolicLink()) total.links++
  else if (found.isDirectory()) {
    total.folders++
    using folder = holdUnlinked(at)
    for (const name of namesIn(folder)) add(below(folder, name), total)
  } else {
    total.files++
    total.bytes += found.size
  }
}

/** Removes a thing with everything in it, if it is there. Throws where its folder is gone too: that may have been on a disk. */
export function removeTree({ at }: { at: string }): void {
  if (!lstatSync(at, { throwIfNoEntry: false })) lstatSync(path.dirname(at))
  removeHeld(at)
}

export const TREE_WORK = { copy: copyTree, measure: measureTree, remove: removeTree }
