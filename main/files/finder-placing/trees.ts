import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  fchmodSync,
  fsyncSync,
  ftruncateSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  openSync,
  readdirSync,
  readlinkSync,
  readSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeSync,
  type BigIntStats,
} from 'node:fs'
import path from 'node:path'
import { copyAttributes } from '@tesselwick/workspace/lib/files/attributes.ts'
import { holdUnlinked, withRealPath, removeHeld, type HeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf, NO_FOLLOW, pathOfOpen, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { syncDirectoryNow } from '@tesselwick/workspace/lib/files/write-once.ts'
import { PLACING_PREFIX, UNDONE_PREFIX } from '../../base/files/passing-names.ts'
import { whyNameRefused } from './disk-names.ts'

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

/** Something in a folder that couldn't be copied, with the system's reason, or with `why` in words. */
export type LeftBehind = {
  /** Its path below the folder, with one character for each byte. */
  at: string
  name: string
  code: string
  why?: string
}

/** Can't be read, though the rest of its folder may be. */
class SourceError extends Error {}
const reading = <Answer>(read: () => Answer): Answer => {
  try {
    return read()
  } catch (cause) {
    throw OF_ONE_SOURCE.has(codeOf(cause) ?? '') ? new SourceError('', { cause }) : cause
  }
}
/** The new disk can't hold such a thing. The message says why. */
class UnfitError extends Error {}

const OF_ONE_SOURCE = new Set(['EACCES', 'EIO', 'ELOOP', 'ENOENT', 'ENOTSUP', 'EPERM'])

/**
 * Copies a thing to a free name, with times, permissions and tags, and links as they are. Returns what had to stay behind: sockets, pipes,
 * what can't be read, and what the new disk can't hold. Throws if the thing itself can't be copied, or anything else can't be written; the
 * caller then removes what was made, or calls this with `again` to continue. If something is swapped for a link meanwhile, it is neither read nor written.
 */
export function copyTree({ again = false, from, to }: { again?: boolean; from: string | Buffer; to: string | Buffer }): LeftBehind[] {
  try {
    return copyThing(Buffer.from(from), Buffer.from(to), again)
  } catch (error) {
    if (error instanceof SourceError) throw error.cause
    // Errors of an open file don't name it. The caller has to know that it isn't the source.
    throw error instanceof Error ? Object.assign(error, { path: (error as NodeJS.ErrnoException).path ?? to.toString() }) : error
  }
}

function copyThing(from: Buffer, to: Buffer, again: boolean): LeftBehind[] {
  const found = reading(() => lstatSync(from, { bigint: true }))
  if (found.isDirectory()) return copyFolder(from, to, found, again)
  if (again) {
    if (isCopyOf(from, to)) return []
    removeAny(to)
  }
  if (found.isSymbolicLink()) {
    makeLink(readlinkSync(from, 'buffer'), to)
    asFarAsKept(() => lutimesSync(to, ...timesOf(found)))
    return []
  }
  // Reading a pipe would block until somebody writes to it.
  if (!found.isFile()) throw new SourceError('', { cause: failure('ENOTSUP', from) })
  copyBytes(from, to, found)
  // A file may grow or shrink while it is copied. If it did neither, the copy must have its full size.
  if (lstatSync(to, { bigint: true }).size !== found.size && lstatSync(from, { bigint: true }).size === found.size)
    throw failure('EIO', from)
  asFarAsKept(() => utimesSync(to, ...timesOf(found)))
  return []
}

function makeLink(target: Buffer, at: Buffer): void {
  try {
    symlinkSync(target, at)
  } catch (error) {
    // Memory sticks have no links. The folder around was made a moment ago, so it isn't closed.
    if (['ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'EPERM'].includes(codeOf(error) ?? '')) throw new UnfitError('its disk can’t hold links')
    throw error
  }
}

/** A thread can only end between two calls, and the app waits for it. Copying a whole film in one call would delay quitting. */
const AT_ONCE_BYTES = 256 * 1024 * 1024
const PART_BYTES = 8 * 1024 * 1024
/** On Linux, Node.js's own copy never ends if the file gets shorter meanwhile: it waits for bytes that are gone. */
const COPY_CAN_HANG = process.platform === 'linux'
/** The unit in which a file's `blocks` are counted. */
const BLOCK_BYTES = 512n

function copyBytes(from: Buffer, to: Buffer, { blocks, mode, size }: BigIntStats): void {
  const source = reading(() => openSync(from, READ_FLAGS | NO_FOLLOW))
  try {
    const isCopied = copiedAtOnce(pathOfOpen(source, from), to, size)
    const copy = isCopied ? openSync(to, READ_FLAGS | NO_FOLLOW) : openSync(to, 'wx', 0o600)
    try {
      if (isCopied) asFarAsKept(() => fchmodSync(copy, 0o600))
      else pour(source, copy, { blocks, size })
      copyAttributes(from.toString(), to.toString())
      asFarAsKept(() => fchmodSync(copy, Number(mode) & PERMISSIONS))
    } catch (error) {
      if (error instanceof SourceError) unlinkSync(to)
      throw error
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
    read = reading(() => readSync(source, part, 0, Math.min(Number(size) - end, PART_BYTES), end))
    if (gap?.subarray(0, read).equals(part.subarray(0, read))) continue
    for (let written = 0; written < read;) written += writeSync(copy, part, written, read - written, end + written)
  }
  ftruncateSync(copy, end)
}

function copyFolder(from: Buffer, to: Buffer, found: BigIntStats, again: boolean): LeftBehind[] {
  using source = reading(() => holdUnlinked(from))
  const names = reading(() => namesIn(source))
  const isBegun = again && lstatSync(to, { throwIfNoEntry: false })?.isDirectory()
  if (isBegun) chmodSync(to, 0o700)
  else {
    if (again) removeAny(to)
    mkdirSync(to, { mode: 0o700 })
  }
  using target = holdUnlinked(to)
  const left: LeftBehind[] = []
  try {
    // The source may have lost files since the copy was cut off.
    if (isBegun)
      for (const name of readdirSync(target.at(''), 'buffer')) if (!names.some((each) => each.equals(name))) removeHeld(below(target, name))
    for (const name of names) left.push(...copyIn(source, target, name, again))
  } catch (error) {
    throw withRealPath(withRealPath(error, source.at(''), from.toString()), target.at(''), to.toString())
  }
  copyAttributes(from.toString(), to.toString())
  asFarAsKept(() => chmodSync(to, Number(found.mode) & PERMISSIONS))
  asFarAsKept(() => utimesSync(to, ...timesOf(found)))
  return left
}

function copyIn(source: HeldFolder, target: HeldFolder, name: Buffer, again: boolean): LeftBehind[] {
  const at = name.toString('latin1')
  const copy = below(target, name)
  try {
    return copyThing(below(source, name), copy, again).map((inside) => ({ ...inside, at: `${at}/${inside.at}` }))
  } catch (error) {
    if (!(error instanceof SourceError)) {
      const why = error instanceof UnfitError ? error.message : whyNotMade(target, name)
      if (why === undefined) throw error
      return [{ at, name: name.toString(), code: '', why }]
    }
    const code = codeOf(error.cause) ?? ''
    // Somebody deleted it after its folder was listed.
    return code === 'ENOENT' ? [] : [{ at, name: name.toString(), code }]
  }
}

const whyNotMade = (target: HeldFolder, name: Buffer) =>
  lstatSync(below(target, name), { throwIfNoEntry: false }) ? undefined : whyNameRefused(target.real, name.toString())

/** Some file systems store times only to two seconds. */
const SAME_TIME_MS = 2000

/** Whether a file or link was copied completely. A copy gets its time last. */
export function isCopyOf(source: string | Buffer, copy: string | Buffer): boolean {
  const [found, there] = [lstatSync(source), lstatSync(copy, { throwIfNoEntry: false })]
  if (!there) return false
  if (found.isSymbolicLink()) return there.isSymbolicLink() && readlinkSync(copy, 'buffer').equals(readlinkSync(source, 'buffer'))
  return found.isFile() && there.isFile() && there.size === found.size && Math.abs(there.mtimeMs - found.mtimeMs) < SAME_TIME_MS
}

function removeAny(at: Buffer): void {
  if (lstatSync(at, { throwIfNoEntry: false })) removeHeld(at)
}

/**
 * Sets what a disk may be unable to keep. Memory sticks, cameras and network shares refuse some permissions or times even to a file's
 * owner.
 */
function asFarAsKept(set: () => void): void {
  try {
    set()
  } catch (error) {
    if (!['EINVAL', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'].includes(codeOf(error) ?? '')) throw error
  }
}

const timesOf = ({ atimeNs, mtimeNs }: BigIntStats) => [timeOf(atimeNs), timeOf(mtimeNs)] as const

/** In seconds, with fractions. Node.js takes a negative number for the current time, so a time before 1970 is given as a date. */
const timeOf = (ns: bigint): number | Date => (ns < 0n ? new Date(Number(ns) / 1e6) : Number(ns) / 1e9)

const failure = (code: string, at: Buffer) => Object.assign(new Error(`${code}: copy '${at.toString()}'`), { code, path: at.toString() })

/** Leaves out what a copy left behind. */
export function measureTree({ at, without = [] }: { at: string | Buffer; without?: readonly LeftBehind[] }): Measure {
  const total = { bytes: 0, files: 0, folders: 0, links: 0, written: 0 }
  add(Buffer.from(at), total, new Set(without.map((left) => left.at)))
  return total
}

function add(at: Buffer, total: Measure, without: ReadonlySet<string>, inTree = ''): void {
  const found = lstatSync(at)
  if (found.isSymbolicLink()) total.links++
  else if (found.isDirectory()) {
    total.folders++
    using folder = holdUnlinked(at)
    for (const name of namesIn(folder)) {
      const its = without.size ? `${inTree}${name.toString('latin1')}` : ''
      if (!without.has(its)) add(below(folder, name), total, without, `${its}/`)
    }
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

/** Waits until things are on the disk with everything in them, and with their names. */
function flushTrees({ places }: { places: readonly string[] }): void {
  for (const at of places) flush(Buffer.from(at))
  for (const folder of new Set(places.map((at) => path.dirname(at)))) syncDirectoryNow(folder)
}

function flush(at: Buffer): void {
  const found = lstatSync(at)
  if (found.isDirectory()) {
    using folder = holdUnlinked(at)
    for (const name of readdirSync(folder.at(''), 'buffer')) flush(below(folder, name))
    syncDirectoryNow(folder.at(''))
  } else if (found.isFile()) {
    const file = openSync(at, READ_FLAGS | NO_FOLLOW)
    try {
      asFarAsKept(() => fsyncSync(file))
    } finally {
      closeSync(file)
    }
  }
}

export const TREE_WORK = { copy: copyTree, flush: flushTrees, measure: measureTree, remove: removeTree }
