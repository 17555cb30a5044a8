import {
  chmodSync,
  constants,
  copyFileSync,
  lstatSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
  type BigIntStats,
} from 'node:fs'

// Work on whole folders, at once and in a thread of its own (`tree-work.ts`). Names are read as bytes: a disk may hold some that are
// no text, and a copy without them would not be whole.

/** What a thing holds, itself included. */
export type Measure = { bytes: number; files: number; folders: number; links: number }

const SEPARATOR = Buffer.from('/')
const below = (folder: Buffer, name: Buffer) => Buffer.concat([folder, SEPARATOR, name])
const PERMISSIONS = 0o7777

/**
 * Copies a thing to a name that nothing has: links as they are written, with times and permissions. Throws at the first thing that
 * can't be copied, and leaves what it made to the caller.
 */
export const copyTree = ({ from, to }: { from: string; to: string }): void => copyThing(Buffer.from(from), Buffer.from(to))

function copyThing(from: Buffer, to: Buffer): void {
  const found = lstatSync(from, { bigint: true })
  if (found.isDirectory()) return copyFolder(from, to, found)
  if (found.isSymbolicLink()) {
    symlinkSync(readlinkSync(from, 'buffer'), to)
    return lutimesSync(to, ...timesOf(found))
  }
  // Reading a pipe would wait for whoever writes into it.
  if (!found.isFile()) throw failure('ENOTSUP', from)
  // Copies nothing at all where the disk lets two files share their bytes.
  copyFileSync(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
  // A file may grow or shrink while it is copied. One that did neither is copied whole.
  if (lstatSync(to, { bigint: true }).size !== found.size && lstatSync(from, { bigint: true }).size === found.size)
    throw failure('EIO', from)
  utimesSync(to, ...timesOf(found))
}

function copyFolder(from: Buffer, to: Buffer, found: BigIntStats): void {
  mkdirSync(to, { mode: 0o700 })
  for (const name of readdirSync(from, 'buffer')) copyThing(below(from, name), below(to, name))
  chmodSync(to, Number(found.mode) & PERMISSIONS)
  utimesSync(to, ...timesOf(found))
}

/** In seconds, with their fractions. */
const timesOf = ({ atimeNs, mtimeNs }: BigIntStats): [number, number] => [Number(atimeNs) / 1e9, Number(mtimeNs) / 1e9]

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
    for (const name of readdirSync(at, 'buffer')) add(below(at, name), total)
  } else {
    total.files++
    total.bytes += found.size
  }
}

/** Removes a thing with everything in it, if it is there. */
export function removeTree({ at }: { at: string }): void {
  const found = lstatSync(at, { throwIfNoEntry: false })
  // The copy of a folder that may not be changed may not be changed either.
  if (found?.isDirectory()) openFolders(Buffer.from(at))
  if (found) rmSync(at, { recursive: true, force: true })
}

function openFolders(at: Buffer): void {
  const { mode } = lstatSync(at)
  if ((mode & 0o700) !== 0o700) chmodSync(at, 0o700)
  for (const entry of readdirSync(at, { withFileTypes: true, encoding: 'buffer' }))
    if (entry.isDirectory()) openFolders(below(at, entry.name))
}

export const TREE_WORK = { copy: copyTree, measure: measureTree, remove: removeTree }
