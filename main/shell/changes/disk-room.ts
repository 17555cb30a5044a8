import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readlinkSync, symlinkSync } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { freeBytes, isShort, mayKeep, SHORT_BYTES } from '../../base/disks/free-bytes.ts'
import { entriesBelow } from '../../base/files/entries-below.ts'
import { keptElsewhere, rm as rmElsewhere } from '../../base/files/own-data.ts'

// Originals stay as long as their replies can be undone. Only when room gets short, the oldest go first.

/** Whoever lets an agent work today may want to undo that tomorrow. */
const KEPT_SURELY_MS = 2 * 24 * 60 * 60_000
/** What an agent had made, or what can be made again, goes earlier if it is this large. Removing it is how room is made. */
const LARGE_BYTES = 100 * 1024 ** 2

/**
 * The folders of a store that have one for each journal, in the order in which these go: removed things that have been put together again, which
 * an agent had made or which can be made again, and originals. On other disks, there are only originals.
 */
const kindsIn = (store: string): string[] =>
  keptElsewhere(store) === undefined ? ['removed', 'originals'].map((kind) => path.join(store, kind)) : [store]
const journalsIn = async (kind: string) => (await readdir(kind).catch(() => [])).map((journal) => path.join(kind, journal))

/** The store has a link to each folder with originals on another disk, or nobody would find these again. */
const linksIn = (store: string) => path.join(store, 'other-disks')

export function noteOtherDisk(store: string, folder: string): void {
  try {
    mkdirSync(linksIn(store), { recursive: true, mode: 0o700 })
    symlinkSync(folder, path.join(linksIn(store), createHash('sha256').update(folder).digest('hex')))
  } catch {
    // It is known, or the store's disk is full. Then the next turn tries again.
  }
}

/** The stores on other disks, which may be unplugged by now. */
export function onOtherDisks(store: string): string[] {
  try {
    return readdirSync(linksIn(store)).map((name) => readlinkSync(path.join(linksIn(store), name)))
  } catch {
    // There are none.
    return []
  }
}

/** Removes all that is kept for some journals. */
export async function forget(store: string, isOver: (journal: string) => boolean): Promise<void> {
  for (const kind of kindsIn(store)) for (const folder of await journalsIn(kind)) if (isOver(path.basename(folder))) await letGo(folder)
}

const letGo = (folder: string): Promise<void> =>
  // Only the app's own disk is closed to everybody else.
  (keptElsewhere(folder) === undefined ? rm : rmElsewhere)(folder, { recursive: true, force: true })

type Kept = { folder: string; bytes: number }

/** Returns what could make way, in the order in which it goes. */
async function couldGo(store: string, except?: string): Promise<Kept[]> {
  const kinds = await fewAtOnce(kindsIn(store), 1, async (kind) => {
    const kept = await fewAtOnce(await journalsIn(kind), 2, async (folder) => {
      const last = (await lstat(folder).catch(() => undefined))?.mtimeMs ?? 0
      const isOld = Date.now() - last > KEPT_SURELY_MS
      const mayGo = path.basename(folder) !== except && (isOld || path.basename(kind) === 'removed')
      const bytes = mayGo ? await bytesIn(folder) : 0
      return { folder, last, bytes: isOld || bytes >= LARGE_BYTES ? bytes : 0 }
    })
    return kept.filter(({ bytes }) => bytes > 0).toSorted((one, other) => one.last - other.last)
  })
  return kinds.flat()
}

async function bytesIn(folder: string): Promise<number> {
  const entries = await entriesBelow(folder)
  const sizes = await fewAtOnce(entries, 20, async ({ name, parentPath }) => {
    const found = await lstat(path.join(parentPath, name)).catch(() => undefined)
    // What is also somewhere else takes only its part of the room.
    return found?.isFile() ? (found.blocks * 512) / found.nlink : 0
  })
  return sizes.reduce((sum, size) => sum + size, 0)
}

/** On a disk that stays short of room, nothing may be left that could make way. */
const LOOKED_EVERY_MS = 1000
let looked = 0

/** Whether a copy can be kept without looking for what could make way. */
export function hasRoom(store: string, bytes: number): boolean {
  const free = freeBytes(store)
  if (!mayKeep(free, bytes)) return false
  if (!isShort(free) || Date.now() - looked < LOOKED_EVERY_MS) return true
  looked = Date.now()
  return false
}

/** Whether a disk has more left than what always has to stay free. */
export const hasReserve = (place: string): boolean => mayKeep(freeBytes(place), 1)

/**
 * Lets the oldest make way for a copy, and for everybody else if room is short and that helps. Returns false if the copy can't be kept; nothing
 * goes then.
 */
export async function makeRoom(store: string, bytes: number, forJournal?: string): Promise<boolean> {
  let free = freeBytes(store)
  if (free === undefined) return true
  const kept = await couldGo(store, forJournal)
  const all = kept.reduce((sum, each) => sum + each.bytes, 0)
  if (!mayKeep(free + all, bytes)) return false
  const left = free - bytes
  // It ends the shortage, or there is twice as much room then.
  const helps = all >= Math.min(left, SHORT_BYTES - left)
  for (const each of kept) {
    if (mayKeep(free, bytes) && !(helps && isShort(free - bytes))) break
    await letGo(each.folder)
    // Some disks tell only later that they have more room.
    free += each.bytes
  }
  return true
}

/** Removes the oldest if the disk is short of room. */
export const trimStore = (store: string): Promise<boolean> => makeRoom(store, 0)
