import { constants, type BigIntStats } from 'node:fs'
import { chmod, copyFile, lstat, lutimes, mkdir, readdir, readlink, symlink, utimes } from 'node:fs/promises'

// Names are read as bytes: a disk may hold some that are no text, and a copy without them would not be whole.

/** What a thing holds, itself included. */
export type Measure = { bytes: number; files: number; folders: number; links: number }

const SEPARATOR = Buffer.from('/')
const below = (folder: Buffer, name: Buffer) => Buffer.concat([folder, SEPARATOR, name])
/** Files of one folder that are copied side by side: more would hold up all else that the app reads. */
const AT_ONCE = 4
const PERMISSIONS = 0o7777

/**
 * Copies a thing to a name that nothing has: links as they are written, with times and permissions. Rejects at the first thing that
 * can't be copied, and leaves what it made to the caller.
 */
export const copyTree = (from: string, to: string): Promise<void> => copyThing(Buffer.from(from), Buffer.from(to))

async function copyThing(from: Buffer, to: Buffer): Promise<void> {
  const found = await lstat(from, { bigint: true })
  if (found.isDirectory()) return copyFolder(from, to, found)
  if (found.isSymbolicLink()) {
    await symlink(await readlink(from, 'buffer'), to)
    return lutimes(to, ...timesOf(found))
  }
  // Reading a pipe would wait for whoever writes into it.
  if (!found.isFile()) throw failure('ENOTSUP', from)
  // Copies nothing at all where the disk lets two files share their bytes.
  await copyFile(from, to, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
  const copied = await lstat(to, { bigint: true })
  // A file may grow or shrink while it is copied. One that did neither is copied whole.
  if (copied.size !== found.size && (await lstat(from, { bigint: true })).size === found.size) throw failure('EIO', from)
  await utimes(to, ...timesOf(found))
}

async function copyFolder(from: Buffer, to: Buffer, found: BigIntStats): Promise<void> {
  await mkdir(to, { mode: 0o700 })
  const folders: Buffer[] = []
  const others: Buffer[] = []
  for (const entry of await readdir(from, { withFileTypes: true, encoding: 'buffer' })) {
    if (entry.isDirectory()) folders.push(entry.name)
    else others.push(entry.name)
  }
  for (let at = 0; at < others.length; at += AT_ONCE) {
    // All have come to an end before anybody clears away what they made.
    const copies = others.slice(at, at + AT_ONCE).map((name) => copyThing(below(from, name), below(to, name)))
    const failed = (await Promise.allSettled(copies)).find((copy) => copy.status === 'rejected')
    if (failed) throw failed.reason
  }
  for (const name of folders) await copyThing(below(from, name), below(to, name))
  await chmod(to, Number(found.mode) & PERMISSIONS)
  await utimes(to, ...timesOf(found))
}

/** In seconds, with their fractions. */
const timesOf = ({ atimeNs, mtimeNs }: BigIntStats): [number, number] => [Number(atimeNs) / 1e9, Number(mtimeNs) / 1e9]

const failure = (code: string, at: Buffer) => Object.assign(new Error(`${code}: copy '${at.toString()}'`), { code, path: at.toString() })

export async function measure(at: string): Promise<Measure> {
  const total = { bytes: 0, files: 0, folders: 0, links: 0 }
  await add(Buffer.from(at), total)
  return total
}

async function add(at: Buffer, total: Measure): Promise<void> {
  const found = await lstat(at)
  if (found.isSymbolicLink()) total.links++
  else if (found.isDirectory()) {
    total.folders++
    for (const name of await readdir(at, 'buffer')) await add(below(at, name), total)
  } else {
    total.files++
    total.bytes += found.size
  }
}
