import {
  accessSync,
  closeSync,
  constants,
  lstatSync,
  opendirSync,
  openSync,
  promises,
  readdirSync,
  readFileSync,
  readSync,
  realpathSync,
  stat,
  statfsSync,
  statSync,
  type Dirent,
  type Stats,
} from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { spelledAsOnDisk } from '@tesselwick/shared/name-variants.ts'
import type { OnDisk } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { compareNames } from '../../../src/shared/name-order.ts'
import { namesHolding, type NamesAsked, type NamesFound } from './name-walk.ts'
import { readRefusalOf } from './refusals.ts'
import { realPathOrSame } from '../../base/files/real-path.ts'

// Everything that the app looks at on the person's disks. It runs in a process of its own (`disk.ts`), which may block for ever.

/**
 * An entry of a folder, kept small for sending between processes. Folders have no size, and links have 0 as their number. An entry that
 * can't be looked at has only its name.
 */
export type Row = [name: string, ino?: number, createdAt?: number, modifiedAt?: number, size?: number, changedAt?: number]

export type Found = {
  kind: 'folder' | 'file'
  /** The file's number on its disk; another thing at the same path has another one. */
  ino: number
  createdAt: number
  modifiedAt: number
  /** Set by the system alone, at every change of the content, the name or the rights. */
  changedAt: number
  size: number
}

/** How many rows are sent in one message. */
const STAT_BATCH = 2000
/** How long to keep waiting for links once none of them answers. Some lead to disks that are gone. */
const LINKS_SILENT_MS = 500
const MAX_LIST_BYTES = 1_000_000

/** Looks that block this process's threads. While there are any, the process isn't used again. */
export const unanswered = { looks: 0 }

type ListedFolder = {
  /** The folder as it was just before its names were read. */
  found: Found
  /** The folder's real path, which is also where it was read. */
  realPath: string
  total: number
}

/** What a window shows first of a very large folder, before the rest has been looked at. */
export type FolderTop = { top: Row[]; realPath: string; total: number }
const TOP_FROM = 10_000
const TOP_ROWS = 200

/**
 * The entries of a folder by name, sent in parts. If there are too many, only those changed last. For very large folders, the entries at
 * the top of the list are sent first, with folders and files apart where the system lists folders first.
 */
async function list(
  { folder, foldersFirst = false, most }: { folder: string; foldersFirst?: boolean; most: number },
  tell: (part: Row[] | FolderTop) => void = () => {},
): Promise<ListedFolder> {
  const realPath = realpathSync.native(folder)
  const found = foundOf(statSync(realPath))
  const all = readdirSync(realPath, { withFileTypes: true })
  const kept = (all.length > most ? newestOf(realPath, all, most) : all).toSorted((one, other) => compareNames(one.name, other.name))
  const links = await lookThrough(kept.flatMap((entry) => (entry.isSymbolicLink() ? [path.join(realPath, entry.name)] : [])))
  if (all.length >= TOP_FROM) {
    const isFolder = (entry: Dirent) => entry.isDirectory() || links.get(path.join(realPath, entry.name))?.isDirectory() === true
    const shown = foldersFirst ? [...kept.filter(isFolder), ...kept.filter((entry) => !isFolder(entry))] : kept
    const top = topOf(shown).map(({ name }) => rowAt(path.join(realPath, name), links))
    tell({ top, realPath, total: all.length })
    await nextTurn()
  }
  for (let at = 0; at < kept.length; at += STAT_BATCH) {
    const batch = kept.slice(at, at + STAT_BATCH)
    tell(batch.map(({ name }) => rowAt(path.join(realPath, name), links)))
    await nextTurn()
  }
  return { found, realPath, total: all.length }
}

/** Enough to fill a screen, with or without hidden entries. */
function topOf(entries: Dirent[]): Dirent[] {
  let left = TOP_ROWS
  const end = entries.findIndex(({ name }) => !name.startsWith('.') && left-- === 0)
  return entries.slice(0, end < 0 ? undefined : end)
}

/** The entries changed last, however a window sorts them. What a person looks for in a very large folder usually arrived lately. */
function newestOf(folder: string, entries: Dirent[], count: number): Dirent[] {
  const changed = entries.map((entry) => ({ entry, at: ownStats(path.join(folder, entry.name))?.mtimeMs ?? 0 }))
  return changed
    .toSorted((one, other) => other.at - one.at)
    .slice(0, count)
    .map(({ entry }) => entry)
}

/** The named entries of a folder as they are now; null for those that are gone. */
async function describe({ folder, names }: { folder: string; names: string[] }): Promise<{ found: Found; rows: (Row | null)[] }> {
  const found = foundOf(statSync(folder))
  const places = names.map((name) => path.join(folder, name))
  const own = places.map(ownStats)
  const links = await lookThrough(places.filter((_, index) => own[index]?.isSymbolicLink()))
  return { found, rows: places.map((at, index) => (own[index] ? rowAt(at, links, own[index]) : null)) }
}

/** What is at a path, with links followed. */
const examine = async ({ at }: { at: string }): Promise<Found> => foundOf(statSync(at))

/** What is at a path, if it is a regular file, which can be opened without waiting. `blocks` is the space that it takes on its disk. */
async function regularFile({ at }: { at: string }): Promise<(Found & { blocks: number }) | null> {
  const stats = statSync(at)
  return stats.isFile() ? { ...foundOf(stats), blocks: stats.blocks } : null
}

const realPath = async ({ at }: { at: string }): Promise<string> => realpathSync.native(at)

const names = async ({ folder }: { folder: string }): Promise<string[]> => readdirSync(folder)

/** The first folder above a path that the account may not pass through. */
async function shutFolderAbove({ at }: { at: string }): Promise<string | undefined> {
  for (const folder of foldersAbove(at).toReversed()) {
    try {
      accessSync(folder, constants.X_OK)
    } catch (error) {
      return readRefusalOf(error) ? folder : undefined
    }
  }
  return undefined
}

/** The closest folder above a path that can be opened. */
async function nearestOpenFolder({ at }: { at: string }): Promise<string | undefined> {
  return foldersAbove(at).find((folder) => {
    try {
      opendirSync(folder).closeSync()
      return true
    } catch {
      // Try the next one up.
      return false
    }
  })
}

/** The first bytes of a regular file, as Latin-1. */
async function firstBytes({ at, count }: { at: string; count: number }): Promise<string> {
  if (!statSync(at).isFile()) return ''
  const file = openSync(at, 'r')
  try {
    const bytes = Buffer.alloc(count)
    return bytes.toString('latin1', 0, readSync(file, bytes, 0, count, 0))
  } finally {
    closeSync(file)
  }
}

/** The lines of a short text file that somebody keeps as a list; empty if there is none. */
async function lines({ at }: { at: string }): Promise<string[]> {
  const stats = statSync(at, { throwIfNoEntry: false })
  return stats?.isFile() && stats.size <= MAX_LIST_BYTES ? readFileSync(at, 'utf8').split(/\r?\n/).filter(Boolean) : []
}

/** The size of a path's disk and the free space on it, in bytes. */
async function space({ at }: { at: string }): Promise<{ size: number; free: number }> {
  const { bavail, blocks, bsize } = statfsSync(at)
  return { size: blocks * bsize, free: bavail * bsize }
}

export type FolderSize = {
  bytes: number
  /** Whether all that is in the folder was counted. */
  complete: boolean
}

const TELL_EVERY_MS = 100

/**
 * Adds up the size of everything in a folder, from its real path. Stays on its disk, follows no links and leaves out the folders to skip.
 * Reports progress on the way. Returns null if it isn't a folder that can be read.
 */
async function folderSize(
  { folder, skipped }: { folder: string; skipped: string[] },
  tell: (size: FolderSize) => void = () => {},
): Promise<FolderSize | null> {
  const size = { bytes: 0, complete: true }
  const top = realPathOrSame(folder)
  const found = ownStats(top)
  if (!found?.isDirectory()) return null
  const passedOver = new Set(skipped.map(realPathOrSame))
  const waiting = [top]
  let toldAt = performance.now()
  for (let at = waiting.pop(); at !== undefined; at = waiting.pop()) {
    let names: string[]
    try {
      names = readdirSync(at)
    } catch {
      if (at === top) return null
      size.complete = false
      continue
    }
    if (at === top) tell({ ...size, complete: false })
    for (const name of names) {
      const below = path.join(at, name)
      const stats = passedOver.has(below) ? undefined : ownStats(below)
      if (stats && !stats.isDirectory()) size.bytes += stats.size
      else if (stats?.dev === found.dev) waiting.push(below)
      else size.complete = false
      if (performance.now() - toldAt < TELL_EVERY_MS) continue
      tell({ ...size, complete: false })
      await nextTurn()
      toldAt = performance.now()
    }
  }
  return size
}

/** Closest first. */
function foldersAbove(at: string): string[] {
  const above = path.dirname(at)
  return above === at ? [] : [above, ...foldersAbove(above)]
}

function foundOf(stats: Stats): Found {
  const { birthtimeMs, ctimeMs, ino, mtimeMs, size } = stats
  return { kind: stats.isDirectory() ? 'folder' : 'file', ino, createdAt: birthtimeMs, modifiedAt: mtimeMs, changedAt: ctimeMs, size }
}

/** Links were followed before and are in `links`. */
function rowAt(at: string, links: Map<string, Stats>, own = links.has(at) ? undefined : ownStats(at)): Row {
  const name = path.basename(at)
  const target = links.get(at)
  const stats = target ?? (own?.isSymbolicLink() ? undefined : own)
  if (!stats) return [name]
  const { birthtimeMs, ctimeMs, mtimeMs, size } = stats
  const ino = target ? 0 : stats.ino
  return stats.isDirectory() ? [name, ino, birthtimeMs, mtimeMs] : [name, ino, birthtimeMs, mtimeMs, size, ctimeMs]
}

function ownStats(at: string): Stats | undefined {
  try {
    return lstatSync(at, { throwIfNoEntry: false })
  } catch {
    // List the entry anyway, like one that can't be examined.
    return undefined
  }
}

/** Follows links. Each may lead to a disk that never answers, so all are followed at the same time and given up together. */
function lookThrough(links: string[]): Promise<Map<string, Stats>> {
  const found = new Map<string, Stats>()
  if (!links.length) return Promise.resolve(found)
  return new Promise((resolve) => {
    let left = links.length
    let isOver = false
    const silent = setTimeout(() => {
      isOver = true
      unanswered.looks += left
      resolve(found)
    }, LINKS_SILENT_MS)
    for (const link of links) {
      stat(link, (error, stats) => {
        if (isOver) return
        if (!error) found.set(link, stats)
        silent.refresh()
        if (--left > 0) return
        clearTimeout(silent)
        resolve(found)
      })
    }
  })
}

/** How long to wait for the disks of places that are looked for. */
const FIND_MS = 1500

/** What lies at each place, links followed and other spellings of its name included; null for nothing. */
const find = ({ places }: { places: readonly string[] }): Promise<(OnDisk | null)[]> =>
  Promise.all(
    places.map(async (place) => {
      const found = await withinTimeout(asSpelled(place), FIND_MS, () => 'late' as const)
      if (found !== 'late') return found
      unanswered.looks++
      return { at: place, is: 'unknown' }
    }),
  )

async function asSpelled(place: string): Promise<OnDisk | null> {
  // Whatever can't be looked at counts as missing.
  const statsOf = (at: string) => promises.stat(at).catch(() => undefined)
  const { at } = await spelledAsOnDisk(
    place,
    {
      isThere: async (given) => (await statsOf(given)) !== undefined,
      // Listing a folder could make macOS ask the person.
      names: async (folder) => (process.platform === 'darwin' ? undefined : promises.readdir(folder).catch(() => undefined)),
    },
    path.sep,
  )
  const stats = await statsOf(at)
  return stats ? { at, is: stats.isDirectory() ? 'folder' : 'file' } : null
}

/** Looks for names in all folders below some others, for a moment. Ask again with `from` until it's whole. */
async function findNames(asked: NamesAsked): Promise<NamesFound> {
  const answer = await namesHolding(asked)
  unanswered.looks += answer.unanswered
  return answer
}

/** Everything that the disk process can be asked. */
export const LOOKS = {
  describe,
  examine,
  find,
  findNames,
  firstBytes,
  folderSize,
  lines,
  list,
  names,
  nearestOpenFolder,
  realPath,
  regularFile,
  shutFolderAbove,
  space,
}
