import { createHash } from 'node:crypto'
import { link, mkdir, open, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Stats } from 'node:fs'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf, NO_FOLLOW, openToRead, READ_FLAGS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { holdWithin, placeInHeldFolder, type JudgedFolder, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openJudged } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { hasRoomForCopy } from '../base/disks/free-bytes.ts'
import type { OldContent } from '../shell/file-system/original-keeping-fs.ts'

// Copies of earlier versions of a file, in a folder of their own: `moon.svg/v3.svg` is the third version of moon.svg. They are in the
// chat's work folder, where its agent writes as well, so a link there must not lead a copy elsewhere. A copy has its file's permissions: it
// stays as private, and a file restored from it gets them back.

/** Larger files are copied only before they change, and known by their size and time instead of a hash of their content. */
export const MAX_COPIED_BYTES = 10 * 1024 * 1024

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
  /** Folder names already used for other files' versions. */
  taken?: ReadonlySet<string>
}
type Keeping = Known & {
  file: string
  /** The folder that holds the versions of all files. */
  folder: string
  /** The person restored the file, which makes a new version even if the content is the same. */
  fresh?: boolean
  /** Reads the file under the rules of whoever keeps the version. */
  read?: () => Promise<Uint8Array>
  /** The content before the file was overwritten or removed. Used instead of what is there now. */
  held?: OldContent | undefined
  /** The permissions that the file had with that content. */
  mode?: number | undefined
}

/** Keeps a version of a file. Returns undefined if the path is no file or may not be read. */
export async function keepVersion(keeping: Keeping): Promise<KeptVersion | undefined> {
  const { file, folder, fresh = false, held, kept = [], read, taken } = keeping
  const stats = await stat(file).catch(() => undefined)
  if (!held && !stats?.isFile()) return undefined
  const mode = keeping.mode ?? (stats?.isFile() ? stats.mode : undefined)
  const newest = kept.at(-1)
  const top = Math.max(0, ...kept.map(({ number }) => number))
  const numberOf = (hash: string) => (!fresh && newest?.hash === hash ? newest.number : undefined)
  if (!held && stats && stats.size > MAX_COPIED_BYTES) {
    const hash = statHash(stats)
    return { hash, number: numberOf(hash) ?? top + 1, size: stats.size }
  }
  const content = held ?? (await read?.().catch(() => undefined))
  if (!content) return undefined
  const hash = await hashOfContent(content)
  const size = 'file' in content ? (await stat(content.file)).size : content.length
  const matching = numberOf(hash)
  const reused = matching === undefined ? undefined : await copyOf({ hash, kept, mode, number: matching })
  if (matching !== undefined && reused) return { copy: reused, hash, number: matching, size }

  const own = await folderFor({ file, folder, kept, taken })
  const ending = path.extname(file)
  if (matching !== undefined) {
    const copy = await copyAs(content, own, matching, ending, mode)
    if (copy) return { copy, hash, number: matching, size }
  }
  for (let number = top + 1; ; number++) {
    const copy = await copyAs(content, own, number, ending, mode)
    if (copy) return { copy, hash, number, size }
  }
}

export const hashOf = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')
/** The same as `currentHash` of a file with that content. */
export const hashOfContent = async (content: OldContent): Promise<string> =>
  'file' in content ? hashOfFile(content.file) : hashOf(content)

async function hashOfFile(file: string): Promise<string> {
  const stats = await stat(file)
  return stats.size > MAX_COPIED_BYTES ? statHash(stats) : hashOf(await readWhole(file))
}

export type Copy = { copy: string; hash: string }

/** Reads a copy. Returns undefined if somebody has edited it since it was made. */
export async function readCopy({ copy, hash }: Copy): Promise<Uint8Array | undefined> {
  const bytes = await readWhole(copy)
  return hashOf(bytes) === hash ? bytes : undefined
}

/** Detects a change to a large file without reading it. */
export const statHash = ({ mtimeMs, size }: Pick<Stats, 'mtimeMs' | 'size'>): string => hashOf(Buffer.from(`${size} ${mtimeMs}`))

/** The hash by which a file's versions are compared; undefined if there is no file. */
export async function currentHash(file: string): Promise<string | undefined> {
  try {
    return (await stat(file)).isFile() ? await hashOfFile(file) : undefined
  } catch {
    return undefined
  }
}

const MOST_REMEMBERED = 5000
const remembered = new Map<string, { changedAt: number; hash: string; ino: number; size: number }>()

/** Like `currentHash`, for looking at many files repeatedly: a file that wasn't touched since is not read again. */
export async function rememberedHash(file: string): Promise<string | undefined> {
  const stats = await stat(file).catch(() => undefined)
  const known = remembered.get(file)
  if (stats && known?.ino === stats.ino && known.changedAt === stats.ctimeMs && known.size === stats.size) return known.hash
  const hash = await currentHash(file)
  remembered.delete(file)
  if (stats && hash !== undefined) remembered.set(file, { changedAt: stats.ctimeMs, hash, ino: stats.ino, size: stats.size })
  const [oldest] = remembered.keys()
  if (remembered.size > MOST_REMEMBERED && oldest !== undefined) remembered.delete(oldest)
  return hash
}

type Wanted = { hash: string; kept: readonly EarlierVersion[]; mode: number | undefined; number: number }

/** Finds a copy of that version that nobody has edited. */
async function copyOf({ hash, kept, mode, number }: Wanted) {
  for (const { copy, number: each } of kept.toReversed()) {
    if (copy === undefined || each !== number || (await hashOfFile(copy).catch(() => undefined)) !== hash) continue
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

/** Bundles that look like one file to a person. The folder of their versions must not look like one too. */
const PACKAGES = new Set(['.app', '.band', '.bundle', '.key', '.keynote', '.numbers', '.pages', '.rtfd'])

const versionsFolderName = (file: string): string => {
  const { base, ext, name } = path.parse(file)
  return PACKAGES.has(ext.toLowerCase()) ? name : base
}

/** Finds or makes the folder for a file's versions. Two callers at the same moment never get the same new folder. */
async function folderFor({ file, folder, kept = [], taken = new Set() }: Known & { file: string; folder: string }): Promise<string> {
  const known = kept.findLast(({ copy }) => copy !== undefined && path.dirname(path.dirname(copy)) === folder)?.copy
  if (known !== undefined) return path.dirname(known)
  const wanted = versionsFolderName(file)
  return inFolder(path.dirname(folder), folder, async ({ at }) => {
    for (let number = 1; ; number++) {
      const name = number === 1 ? wanted : `${wanted} ${number}`
      if (taken.has(name)) continue
      try {
        await mkdir(at(name))
        return path.join(folder, name)
      } catch (error) {
        if (codeOf(error) !== 'EEXIST') throw error
      }
    }
  })
}

async function inFolder<Answer>(root: string, folder: string, work: (held: JudgedFolder) => Promise<Answer>): Promise<Answer> {
  await mkdir(root, { recursive: true })
  using held = holdWithin(root, folder, { make: true })
  return await work(held)
}

/** Writes `v3.svg`. Returns undefined if there is one already. */
async function copyAs(content: OldContent, folder: string, number: number, ending: string, mode: number | undefined) {
  const name = `v${number}${ending}`
  // The root is the work folder, two levels up. No agent can write to the folder around it.
  return inFolder(path.dirname(path.dirname(folder)), folder, async (held) => {
    const target = held.at(name)
    try {
      await ('file' in content ? copyFileTo(placeInHeldFolder(held, name), content, mode) : writeCopy(target, content, mode))
    } catch (error) {
      if (codeOf(error) === 'EEXIST') return undefined
      // A full disk may leave the beginning of the copy.
      await rm(target, { force: true })
      throw error
    }
    return path.join(folder, name)
  })
}

/** An agent's command waits for the copy, and somebody for the command. */
const COPIED_WITHIN_MS = 45_000

async function copyFileTo(to: Place, { file, isSpare }: Extract<OldContent, { file: string }>, mode: number | undefined) {
  const target = to.at
  const isTaken = isSpare
    ? await link(file, target).then(
        () => true,
        (error: unknown) => {
          if (codeOf(error) === 'EEXIST') throw error
          return false // It is on another disk, or has no name any more.
        },
      )
    : false
  if (!isTaken) {
    await using source = await openJudged(file, { judge: () => {} })
    if (!hasRoomForCopy(path.dirname(target), source.stats.size)) throw withCode('ENOSPC', `there is no room for a copy of ${file}`)
    await copyToNewFile(source, to, { keepTime: true, signal: AbortSignal.timeout(COPIED_WITHIN_MS) }).catch((error: unknown) => {
      throw error instanceof Error && error.name === 'TimeoutError' ? new Error('copying it takes too long', { cause: error }) : error
    })
  }
  if (mode !== undefined) await giveMode(target, mode)
}

async function writeCopy(target: string, bytes: Uint8Array, mode: number | undefined) {
  const handle = await open(target, 'wx', mode === undefined ? 0o666 : 0o600)
  try {
    await handle.writeFile(bytes)
    if (mode !== undefined) await handle.chmod(modeOfCopy(mode))
  } finally {
    await handle.close()
  }
}
