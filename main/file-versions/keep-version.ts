import { createHash, randomBytes } from 'node:crypto'
import { closeSync, constants, existsSync, fchmodSync, lstatSync, type Stats, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { NO_FOLLOW, openToRead, READ_FLAGS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { openSync, rmSync, writeFileSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdWithin, placeInHeldFolder, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openAgain } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { readWhole, readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { keepLatest } from '../../src/shared/keep-latest.ts'
import { hasRoomForCopy } from '../base/disks/free-bytes.ts'
import { linkSync, mkdirSync } from '../base/files/own-data.ts'
import { changeTimeOf } from '../base/files/change-time.ts'

// Copies of earlier versions of files. Their names aren't the files', which can be long, and which thousands can share. They are in the chat's
// work folder, where its agent writes as well, so a link there must not lead a copy elsewhere. A copy has its file's permissions: it stays as
// private, and a file restored from it gets them back.

const KEPT = 'kept'

/** Larger files are copied only before they change, and known by their size and time instead of a hash of their content. */
export const MAX_COPIED_BYTES: number = 10 * 1024 * 1024

/** What a file held: its bytes, or for a large one another path of it. `spare`: a name that it is about to lose, which the copy can get. */
export type OldContent = Uint8Array | { file: string; spare?: string }

/** A known version of the same file. `copy` is set only where it was made on this computer. */
type EarlierVersion = { hash: string; number: number; size: number; copy?: string }
export type KeptVersion = {
  hash: string
  number: number
  size: number
  /** Absent for a file too large to copy. */
  copy?: string
}
/** What is already known of a file when another version of it is kept. */
export type Known = {
  /** Oldest first. Includes other computers' versions, so that all computers number alike. */
  kept?: readonly EarlierVersion[]
}
type Keeping = Known & {
  file: string
  /** The folder that holds the versions of all files. */
  folder: string
  /** Reads the file under the rules of whoever keeps the version. */
  read?: () => Promise<Uint8Array>
  /** The content before the file was overwritten or removed. Used instead of what is there now. */
  held?: OldContent | undefined
  /** The permissions that the file had with that content. */
  mode?: number | undefined
}

/** Keeps a version of a file. Returns undefined if the path is no file or may not be read. */
export async function keepVersion(keeping: Keeping): Promise<KeptVersion | undefined> {
  const { file, folder, held, kept = [], read } = keeping
  const stats = held && keeping.mode !== undefined ? undefined : await stat(file).catch(() => undefined)
  if (!held && !stats?.isFile()) return undefined
  const mode = keeping.mode ?? (stats?.isFile() ? stats.mode : undefined)
  const newest = kept.at(-1)
  const top = Math.max(0, ...kept.map(({ number }) => number))
  const numberOf = (hash: string) => (newest?.hash === hash ? newest.number : undefined)
  if (!held && stats && stats.size > MAX_COPIED_BYTES) {
    const hash = statHash(stats)
    return { hash, number: numberOf(hash) ?? top + 1, size: stats.size }
  }
  const content = held ?? (await read?.().catch(() => undefined))
  if (!content) return undefined
  const hash = hashOfContent(content)
  const size = 'file' in content ? statSync(content.file).size : content.length
  const matching = numberOf(hash)
  const reused = matching === undefined ? undefined : await copyOf({ hash, kept, mode, number: matching })
  return { copy: reused ?? (await keepCopy(content, folder, { file, mode })), hash, number: matching ?? top + 1, size }
}

export const hashOf = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')
/** The same as `currentHash` of a file with that content. Synchronous, like all that is done for each of thousands of files on a disk that answers. */
const hashOfContent = (content: OldContent): string => ('file' in content ? hashNow(content.file) : hashOf(content))

export function hashNow(file: string): string {
  const stats = statSync(file)
  return stats.size > MAX_COPIED_BYTES ? statHash(stats) : hashOf(readWholeNow(file))
}

export type Copy = { copy: string; hash: string }

/** Reads a copy. Returns undefined if somebody has edited it since it was made. */
export function readCopy({ copy, hash }: Copy): Uint8Array | undefined {
  const bytes = readWholeNow(copy)
  return hashOf(bytes) === hash ? bytes : undefined
}

/** Detects a change to a large file without reading it. */
export const statHash = ({ mtimeMs, size }: Pick<Stats, 'mtimeMs' | 'size'>): string => hashOf(Buffer.from(`${size} ${mtimeMs}`))

/** The hash by which a file's versions are compared; undefined if there is no file. */
export async function currentHash(file: string): Promise<string | undefined> {
  try {
    const stats = await stat(file)
    if (!stats.isFile()) return undefined
    return stats.size > MAX_COPIED_BYTES ? statHash(stats) : hashOf(await readWhole(file))
  } catch {
    return undefined
  }
}

const MOST_REMEMBERED = 20_000
const remembered = new Map<string, { changedAt: number; hash: string; ino: number; size: number }>()

/** Like `currentHash`, for looking at many files repeatedly: a file that wasn't touched since is not read again. */
export async function rememberedHash(file: string): Promise<string | undefined> {
  const stats = await stat(file).catch(() => undefined)
  const changedAt = stats && changeTimeOf(stats)
  const known = remembered.get(file)
  if (stats && known?.ino === stats.ino && known.changedAt === changedAt && known.size === stats.size) return known.hash
  const hash = await currentHash(file)
  if (!stats || changedAt === undefined || hash === undefined) remembered.delete(file)
  else keepLatest(remembered, file, { changedAt, hash, ino: stats.ino, size: stats.size }, MOST_REMEMBERED)
  return hash
}

type Wanted = { hash: string; kept: readonly EarlierVersion[]; mode: number | undefined; number: number }

/** Finds a copy of that version that nobody has edited. */
async function copyOf({ hash, kept, mode, number }: Wanted) {
  for (const { copy, number: each } of kept.toReversed()) {
    if (copy === undefined || each !== number || (await currentHash(copy)) !== hash) continue
    // The file may have become private or executable since. If the copy's permissions can't follow, it still serves.
    if (mode !== undefined) await giveMode(copy, mode).catch(() => {})
    return copy
  }
  return undefined
}

async function giveMode(copy: string, mode: number) {
  const handle = await openToRead(copy, READ_FLAGS | NO_FOLLOW)
  await handle.chmod(modeOfCopy(mode)).finally(() => handle.close())
}

/** The app must be able to read the copy again. */
const modeOfCopy = (mode: number) => (mode & 0o777) | 0o400

/** What follows a file's last dot can be as long as names may be. */
const LONGEST_ENDING = 20

type Copied = { file: string; mode: number | undefined }

/** Copies the content of a file into a folder for copies. Returns the path of the copy. */
export async function keepCopy(content: OldContent, folder: string, { file, mode }: Copied): Promise<string> {
  const ending = path.extname(file)
  const name = randomBytes(8).toString('hex') + (ending.length > LONGEST_ENDING ? '' : ending)
  const own = path.join(folder, KEPT)
  // No agent can write to the folder around the work folder.
  const root = path.dirname(folder)
  if (!existsSync(root)) mkdirSync(root, { recursive: true })
  using held = holdWithin(root, own, { make: true })
  const to = placeInHeldFolder(held, name)
  try {
    if ('file' in content) await copyFileTo(to, content, mode)
    else writeCopy(to, content, mode)
  } catch (error) {
    // A full disk may leave the beginning of the copy.
    rmSync(to.at, { force: true })
    throw error
  }
  return path.join(own, name)
}

/** An agent's command waits for the copy, and somebody for the command. */
const COPIED_WITHIN_MS = 45_000

async function copyFileTo(to: Place, { file, spare }: Extract<OldContent, { file: string }>, mode: number | undefined) {
  if (spare !== undefined && isLinked(file, spare, to)) return
  await using source = await openAgain(file)
  if (!hasRoomForCopy(path.dirname(to.at), source.stats.size)) throw withCode('ENOSPC', 'there is no room for a copy')
  await copyToNewFile(source, to, { keepTime: true, signal: AbortSignal.timeout(COPIED_WITHIN_MS) }).catch((error: unknown) => {
    throw error instanceof Error && error.name === 'TimeoutError' ? new Error('copying it takes too long', { cause: error }) : error
  })
  if (mode !== undefined) await giveMode(to.at, mode)
}

/** Gives a file that is about to lose its name the copy's. Not possible from another disk, or if it has lost its name already. */
function isLinked(file: string, spare: string, to: Place): boolean {
  try {
    linkSync(spare, to.real)
  } catch {
    return false
  }
  // The name may be another file's by now. And the app must be able to read the copy again.
  const [wanted, linked] = [statSync(file), lstatSync(to.at)]
  if (wanted.ino === linked.ino && wanted.dev === linked.dev && linked.mode & 0o400) return true
  rmSync(to.at, { force: true })
  return false
}

function writeCopy({ at }: Place, bytes: Uint8Array, mode: number | undefined) {
  const descriptor = openSync(at, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL, mode === undefined ? 0o666 : 0o600)
  try {
    writeFileSync(descriptor, bytes)
    if (mode !== undefined) fchmodSync(descriptor, modeOfCopy(mode))
  } finally {
    closeSync(descriptor)
  }
}
