import { randomBytes } from 'node:crypto'
import { readdirSync, realpathSync, statSync, unlinkSync } from 'node:fs'
import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isDiskFull } from './disk-refusal.ts'
import { codeOf } from './own-file.ts'
import { hasRoom, tellRefusal } from './refusing-disks.ts'

// Keeps a few megabytes on each disk to which the app must be able to write, even if everything else has filled it. The room is held by
// small files of random bytes, because zeros take no room on some disks. Deleting one lets an urgent write through.

/** Sync services ignore names that begin like this. */
const FOLDER_NAME = '.~reserve'
const PIECES = Array.from({ length: 32 }, (_, number) => `.~${number}`)
const PIECE_BYTES = 128 * 1024
const LOOK_AGAIN_MS = 3000

/** Larger content would use up the reserve without fitting into it, or leave nothing for other writes. */
export const MAX_RESERVED_BYTES = 1024 * 1024

type Kept = { folder: string }
/** In the order in which they were given. On each disk, only the first folder holds a reserve. */
const kept = new Set<Kept>()
let looking: Promise<void> | undefined
let isStale = false
let nextLook: NodeJS.Timeout | undefined

/**
 * Keeps a reserve on the disks of these folders, which must exist. What was given up is made again as soon as there is room. The reserve
 * stays on the disk when this ends, for the next start.
 */
export function keepReserve(folders: readonly string[]): { end(): void } {
  const own = folders.map((folder) => ({ folder }))
  for (const each of own) kept.add(each)
  lookSoon()
  return {
    end() {
      for (const each of own) kept.delete(each)
      lookSoon()
    },
  }
}

/**
 * Runs a small write that must not fail, such as a draft's. When the disk is full, gives up a piece of the reserve and repeats the write at
 * once, so `write` must be able to run several times. `at` is any path on the disk to which it writes, which needn't exist yet.
 */
export async function withReserve<T>(at: string, write: () => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await write()
    } catch (error) {
      if (!isDiskFull(error) || !giveUpPiece(at)) throw error
    }
  }
}

/** Like `withReserve`, but synchronous. */
export function withReserveSync<T>(at: string, write: () => T): T {
  for (;;) {
    try {
      return write()
    } catch (error) {
      if (!isDiskFull(error) || !giveUpPiece(at)) throw error
    }
  }
}

/**
 * Returns whether there was a piece on the disk. Synchronous, so that nothing else in this process can take its room before the write. The
 * disk has just answered.
 */
function giveUpPiece(at: string): boolean {
  const disk = diskOf(at)
  if (!disk) return false
  const places = Array.from(kept, ({ folder }) => folder).filter((folder) => diskOf(folder)?.dev === disk.dev)
  const pieces = places.flatMap(piecesIn)
  // Other processes take pieces too. One that is already gone doesn't count.
  const taken = pieces.findIndex(isDeleted)
  // `at` may name an open folder, whose path is soon gone.
  if (taken < 0 || taken === pieces.length - 1) tellRefusal(places[0] ?? realpathSync.native(disk.folder), 'full')
  lookLater()
  return taken >= 0
}

/** The number of the disk that has a path, and the closest folder there. */
function diskOf(at: string): { dev: number; folder: string } | undefined {
  try {
    const found = statSync(at, { throwIfNoEntry: false })
    if (found?.isDirectory()) return { dev: found.dev, folder: at }
  } catch {
    // What can't be reached has no number. The folders above it may have one.
  }
  const above = path.dirname(at)
  return above === at ? undefined : diskOf(above)
}

function piecesIn(folder: string): string[] {
  const place = path.join(folder, FOLDER_NAME)
  try {
    return readdirSync(place).map((name) => path.join(place, name))
  } catch {
    // No reserve could be made there yet.
    return []
  }
}

function isDeleted(file: string): boolean {
  try {
    unlinkSync(file)
    return true
  } catch {
    // Another process was faster, or the disk has become read-only.
    return false
  }
}

function lookLater() {
  nextLook ??= setTimeout(lookSoon, LOOK_AGAIN_MS).unref()
}

/** Looks at all disks. A disk that doesn't answer holds up only this, never a write. */
function lookSoon() {
  clearTimeout(nextLook)
  nextLook = undefined
  isStale = true
  looking ??= lookAtDisks().finally(() => (looking = undefined))
}

async function lookAtDisks() {
  while (isStale) {
    isStale = false
    const seen = new Set<number>()
    let isShort = false
    for (const { folder } of Array.from(kept)) {
      const dev = await numberOf(folder)
      if (dev === undefined || seen.has(dev)) continue
      seen.add(dev)
      const reserve = await fillUp(folder)
      if (reserve === 'none') tellRefusal(folder, 'full')
      isShort ||= reserve !== 'whole'
    }
    if (isShort) lookLater()
  }
}

const numberOf = (folder: string): Promise<number | undefined> =>
  stat(folder).then(
    ({ dev }) => dev,
    // The disk was unplugged.
    () => undefined,
  )

/** Makes the missing pieces, as far as there is room, and returns what there is now. */
async function fillUp(folder: string): Promise<'whole' | 'part' | 'none'> {
  const place = path.join(folder, FOLDER_NAME)
  let count = 0
  try {
    await mkdir(place, { mode: 0o700 }).catch((error: unknown) => {
      if (codeOf(error) !== 'EEXIST') throw error
    })
    for (const name of PIECES) {
      const file = path.join(place, name)
      if (await isWhole(file)) count++
      else if (await hasRoom(folder, PIECE_BYTES)) {
        await makePiece(file)
        count++
      }
    }
  } catch (error) {
    // Nothing can be kept on a disk that only allows reading, and nothing will be written there either.
    if (!isDiskFull(error)) return 'whole'
  }
  if (count === PIECES.length) return 'whole'
  return count ? 'part' : 'none'
}

/** After a power loss, a piece may be empty. */
const isWhole = (file: string) =>
  stat(file).then(
    ({ size }) => size === PIECE_BYTES,
    () => false,
  )

async function makePiece(file: string) {
  try {
    await writeFile(file, randomBytes(PIECE_BYTES), { mode: 0o600 })
  } catch (error) {
    await rm(file, { force: true })
    throw error
  }
}
