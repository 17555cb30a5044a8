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
import { copyAttributes } from '@tesselwick/workspace/lib/files/attributes.ts'
import { holdUnlinked, withRealPath, removeHeld, type HeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW, pathOfOpen, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { PLACING_PREFIX, UNDONE_PREFIX } from '../../base/files/passing-names.ts'

// Synchronous work on whole folders, run in a thread of its own (`tree-work.ts`). Names are read as bytes: some disks hold names that
// aren't valid text, and a copy without those files would be incomplete.

/** The size of a thing and how much it holds, itself included. `written` is when the last of its files was, in milliseconds. */
export type Measure = { bytes: number; files: number; folders: number; links: number; written: number }

const SEPARATOR = Buffer.from('/')
const below = ({ at }: HeldFolder, name: Buffer) => Buffer.concat([Buffer.from(at('')), SEPARATOR, name])
const PERMISSIONS = 0o7777

const PASSING = [PLACING_PREFIX, UNDONE_PREFIX].map((prefix) => Buffer.from(prefix))
/**
 * Leaves out what the app itself is working on. A folder can be copied while something is copied into it, and it can contain its own copy
 * where a part of it is mounted elsewhere.
 */
const namesIn = ({ at }: HeldFolder) =>
  readdirSync(at(''), 'buffer').filter((name) => !PASSING.some((prefix) => name.subarray(0, prefix.length).equals(prefix)))

/**
 * Copies a thing to a free name, with times and permissions, and links as they are. Throws at the first thing that can't be copied; the
 * caller then removes what was made. If something is swapped for a link meanwhile, it is neither read nor written.
 */
export const copyTree = ({ from, to }: { from: string; to: string }): void => copyThing(Buffer.from(from), Buffer.from(to))

function copyThing(from: Buffer, to: Buffer): void {
  const found = lstatSync(from, { bigint: true })
  if (found.isDirectory()) return copyFolder(from, to, found)
  if (found.isSymbolicLink()) {
    symlinkSync(readlinkSync(from, 'buffer'), to)
    return asFarAsKept(() => lutimesSync(to, ...timesOf(found)))
  }
  // Reading a pipe would block until somebody writes to it.
  if (!found.isFile()) throw failure('ENOTSUP', from)
  copyBytes(from, to, found)
  // A file may grow or shrink while it is copied. If it did neither, the copy must have its full size.
  if (lstatSync(to, { bigint: true }).size !== found.size && lstatSync(from, { bigint: true }).size === found.size)
    throw failure('EIO', from)
  asFarAsKept(() => utimesSync(to, ...timesOf(found)))
}

/** A thread can only end between two calls, and the app waits for it. Copying a whole film in one call would delay quitting. */
const AT_ONCE_BYTES = 256 * 1024 * 1024
const PART_BYTES = 8 * 1024 * 1024
/** On Linux, Node.js's own copy never ends if the file gets shorter meanwhile: it waits for bytes that are gone. */
const COPY_CAN_HANG = process.platform === 'linux'
/** The unit in which a file's `blocks` are counted. */
const BLOCK_BYTES = 512n

function copyBytes(from: Buffer, to: Buffer, { blocks, mode, size }: BigIntStats): void {
  const source = openSync(from, READ_FLAGS | NO_FOLLOW)
  try {
    const isCopied = copiedAtOnce(pathOfOpen(source, from), to, size)
    const copy = isCopied ? openSync(to, READ_FLAGS | NO_FOLLOW) : openSync(to, 'wx', 0o600)
    try {
      if (isCopied) asFarAsKept(() => fchmodSync(copy, 0o600))
      else pour(source, copy, { blocks, size })
      copyAttributes(from.toString(), to.toString())
      asFarAsKept(() => fchmodSync(copy, Number(mode) & PERMISSIONS))
    } finally {
      closeSync(copy)
    }
  } finally {
    closeSync(source)
  }
}

function copiedAtOnce(opened: Buffer | string, to: Buffer, size: bigint): boolean {
  if (size <= AT_ONCE_BYTES && !COPY_CAN_HANG) {
    copyFileSync(opened, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    return true
  }
  // Where the disk lets two files share their bytes, this copies nothing. For a small file, asking takes longer than copying.
  if (size <= PART_BYTES) return false
  try {
    copyFileSync(opened, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE_FORCE)
    return true
  } catch {
    // This disk can't share bytes.
    return false
  }
}

function pour(source: number, copy: number, { blocks, size }: Pick<BigIntStats, 'blocks' | 'size'>): void {
  const part = Buffer.allocUnsafe(Math.min(Number(size), PART_BYTES))
  // The file has gaps that were never written and take no space, such as the disk of a virtual machine. Keep them as gaps.
  const gap = blocks * BLOCK_BYTES < size ? Buffer.alloc(part.length) : undefined
  let end = 0
  // Stop at the size that the file had at the start: a log can grow faster than it is copied.
  for (let read = -1; end < size && read !== 0; end += read) {
    read = readSync(source, part, 0, Math.min(Number(size) - end, PART_BYTES), end)
    if (gap?.subarray(0, read).equals(part.subarray(0, read))) continue
    for (let written = 0; written < read;) written += writeSync(copy, part, written, read - written, end + written)
  }
  ftruncateSync(copy, end)
}

function copyFolder(from: Buffer, to: Buffer, found: BigIntStats): void {
  mkdirSync(to, { mode: 0o700 })
  using source = holdUnlinked(from)
  using target = holdUnlinked(to)
  try {
    for (const name of namesIn(source)) copyThing(below(source, name), below(target, name))
  } catch (error) {
    throw withRealPath(withRealPath(error, source.at(''), from.toString()), target.at(''), to.toString())
  }
  copyAttributes(from.toString(), to.toString())
  asFarAsKept(() => chmodSync(to, Number(found.mode) & PERMISSIONS))
  asFarAsKept(() => utimesSync(to, ...timesOf(found)))
}

/**
 * Sets what a disk may be unable to keep. Memory sticks, cameras and network shares refuse some permissions or times even to a file's
 * owner.
 */
function asFarAsKept(set: () => void): void {
  try {
    set()
  } catch (error) {
    if (!['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'].includes(codeOf(error) ?? '')) throw error
  }
}

const timesOf = ({ atimeNs, mtimeNs }: BigIntStats) => [timeOf(atimeNs), timeOf(mtimeNs)] as const

/** In seconds, with fractions. Node.js takes a negative number for the current time, so a time before 1970 is given as a date. */
const timeOf = (ns: bigint): number | Date => (ns < 0n ? new Date(Number(ns) / 1e6) : Number(ns) / 1e9)

const failure = (code: string, at: Buffer) => Object.assign(new Error(`${code}: copy '${at.toString()}'`), { code, path: at.toString() })

export function measureTree({ at }: { at: string }): Measure {
  const total = { bytes: 0, files: 0, folders: 0, links: 0, written: 0 }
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
    total.written = Math.max(total.written, found.mtimeMs)
  }
}

/**
 * Removes a thing with everything in it, if it exists. Throws if its folder is missing too, since that may be on a disk that was unplugged.
 */
export function removeTree({ at }: { at: string }): void {
  if (!lstatSync(at, { throwIfNoEntry: false })) lstatSync(path.dirname(at))
  removeHeld(at)
}

export const TREE_WORK = { copy: copyTree, measure: measureTree, remove: removeTree }
