import { lstat, readdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { freeBytes, isSpareRoom } from '../../base/disks/free-bytes.ts'

// Originals may take half of what is free, but never the last of it. When room gets short, the oldest go first.

/** How many bytes all originals in a store take, for those who keep more. */
export const TAKEN_FILE = 'taken'

/** What is there for the case that somebody wants it back: single originals, and removed things that have been put together again. */
const KINDS = ['originals', 'removed'] as const

type KeptJournal = { journal: string; folders: string[]; bytes: number; last: number }

const namesIn = (folder: string) => readdir(folder).catch(() => [])

/** What is kept for all journals, those first that go first. */
async function keptIn(store: string): Promise<KeptJournal[]> {
  const folders = (
    await Promise.all(KINDS.map(async (kind) => (await namesIn(path.join(store, kind))).map((name) => path.join(store, kind, name))))
  ).flat()
  const all = await fewAtOnce(
    Map.groupBy(folders, (folder) => path.basename(folder)),
    2,
    async ([journal, own]): Promise<KeptJournal> => {
      const [sizes, times] = [await Promise.all(own.map(bytesIn)), await Promise.all(own.map(timeOf))]
      return { journal, folders: own, bytes: sizes.reduce((sum, size) => sum + size, 0), last: Math.max(...times) }
    },
  )
  return all.toSorted((one, other) => one.last - other.last)
}

const timeOf = (folder: string) =>
  lstat(folder).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  )

async function bytesIn(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  const sizes = await fewAtOnce(entries, 20, async ({ name, parentPath }) => {
    const found = await lstat(path.join(parentPath, name)).catch(() => undefined)
    // What is also somewhere else takes only its part of the room.
    return found?.isFile() ? (found.blocks * 512) / found.nlink : 0
  })
  return sizes.reduce((sum, size) => sum + size, 0)
}

const total = (kept: readonly KeptJournal[]) => kept.reduce((sum, { bytes }) => sum + bytes, 0)

const remove = ({ folders }: KeptJournal) => Promise.all(folders.map((folder) => rm(folder, { recursive: true, force: true })))

/** Whether a copy of this size could be kept, perhaps after older ones have gone. */
export async function couldKeep(store: string, bytes: number): Promise<boolean> {
  const free = freeBytes(store)
  return isSpareRoom(free, bytes) || isSpareRoom((free ?? 0) + total(await keptIn(store)), bytes)
}

/** Removes the oldest originals until there is room for a copy. Returns false, and removes nothing, if that can't be. */
export async function makeRoom(store: string, bytes: number, forJournal?: string): Promise<boolean> {
  const kept = await keptIn(store)
  let taken = total(kept)
  const others = kept.filter(({ journal }) => journal !== forJournal)
  const free = freeBytes(store)
  const mayBe = free === undefined || isSpareRoom(free + total(others), bytes, taken - total(others))
  for (const each of mayBe ? others : []) {
    if (isSpareRoom(freeBytes(store), bytes, taken)) break
    await remove(each)
    taken -= each.bytes
  }
  await writeFile(path.join(store, TAKEN_FILE), String(taken)).catch(() => {})
  return mayBe && isSpareRoom(freeBytes(store), bytes, taken)
}

/** Removes what takes too much room by now. */
export const trimStore = (store: string): Promise<boolean> => makeRoom(store, 0)
