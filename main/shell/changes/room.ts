import { lstat, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { freeBytes, isShort, mayKeep } from '../../base/disks/free-bytes.ts'

// Originals stay as long as their replies can be undone. Only when room gets short, the oldest go first.

/** What is there for the case that somebody wants it back, in the order in which it goes: removed things that have been put together again, which
 * an agent had made or which can be made again, and originals. */
const KINDS = ['removed', 'originals'] as const

/** What is kept of one kind for one journal. */
type Kept = { journal: string; folder: string; bytes: number }

/** Returns what could make way, in the order in which it goes. */
async function keptIn(store: string, except?: string): Promise<Kept[]> {
  const kinds = await fewAtOnce(KINDS, 1, async (kind) => {
    const journals = await readdir(path.join(store, kind)).catch(() => [])
    const kept = await fewAtOnce(journals, 2, async (journal) => {
      const folder = path.join(store, kind, journal)
      const last = await lstat(folder).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      )
      return { journal, folder, last, bytes: journal === except ? 0 : await bytesIn(folder) }
    })
    return kept.filter(({ bytes }) => bytes > 0).toSorted((one, other) => one.last - other.last)
  })
  return kinds.flat()
}

async function bytesIn(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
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

/** Lets the oldest make way for a copy, and for everybody else if room is short. Returns false if the copy can't be kept; nothing goes then. */
export async function makeRoom(store: string, bytes: number, forJournal?: string): Promise<boolean> {
  let free = freeBytes(store)
  if (free === undefined) return true
  const kept = await keptIn(store, forJournal)
  if (!mayKeep(free + kept.reduce((sum, each) => sum + each.bytes, 0), bytes)) return false
  for (const each of kept) {
    if (mayKeep(free, bytes) && !isShort(free - bytes)) break
    await rm(each.folder, { recursive: true, force: true })
    // Some disks tell only later that they have more room.
    free += each.bytes
  }
  return true
}

/** Removes the oldest if the disk is short of room. */
export const trimStore = (store: string): Promise<boolean> => makeRoom(store, 0)
