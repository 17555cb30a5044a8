import { closeSync, lstatSync, openSync, readdirSync, readSync, type Dirent } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { FILES_PER_FOLDER } from '../touches/look.ts'
import { isTheWork, SKIPPED } from '../touches/the-work.ts'

// What files held before a command ran. All of it happens in a thread of its own, where waiting for each file in turn is the quickest
// way, and a disk that does not answer holds up nobody else.

const MOST_FILES = 5000
const MOST_BYTES = 32 * 1024 * 1024
const MOST_OF_ONE = 10 * 1024 * 1024
/** A slow disk gives what it can in this time. */
const READ_WITHIN_MS = 1000
/** So many commands' files are remembered: the next command mostly works in the same folder, and only what changed is read again. */
const REMEMBERED = 4

/** `changedAt` also moves where a program sets back the time of what it wrote. */
type SeenFile = { changedAt: number; mode: number; size: number }
type HeldFile = SeenFile & Read
type Held = Map<string, HeldFile>
/** `real`: where the file lay. A folder on the way may have been a link, and be none any more. */
type Read = { bytes: Uint8Array; real: string }
export type ChangedFile = Read & { file: string; mode: number }

export function createHeldFiles(now = () => performance.now()) {
  const open = new Map<number, Held>()
  let recent: Held[] = []
  return {
    /** Reads the files at some places, and in the folders among them. */
    hold(call: number, places: readonly string[]): void {
      const until = now() + READ_WITHIN_MS
      const held: Held = new Map()
      const read = createReader()
      let room = MOST_BYTES
      for (const [file, seen] of inOrder(places, () => now() > until)) {
        if (held.size === MOST_FILES || now() > until) break
        if (held.has(file) || seen.size > Math.min(room, MOST_OF_ONE)) continue
        const known = recent.map((each) => each.get(file)).find((each) => each && isSame(each, seen))
        const found = known ?? read(file, seen.size)
        if (!found) continue
        held.set(file, { ...seen, bytes: found.bytes, real: found.real })
        room -= found.bytes.length
      }
      open.set(call, held)
      recent = [held, ...recent].slice(0, REMEMBERED)
    },
    /** Those that are no longer as they were, each with what it held. */
    changed(call: number): ChangedFile[] {
      const held = open.get(call) ?? new Map<string, HeldFile>()
      open.delete(call)
      return Array.from(held).flatMap(([file, before]) => {
        const after = seenAt(file)
        return after && isSame(before, after) ? [] : [{ file, bytes: before.bytes.slice(), mode: before.mode, real: before.real }]
      })
    },
  }
}

const isSame = (one: SeenFile, other: SeenFile) => one.changedAt === other.changedAt && one.size === other.size

/** Files that are named come first, then the smallest: those are what people write themselves. */
function inOrder(places: readonly string[], isLate: () => boolean): [string, SeenFile][] {
  const named: [string, SeenFile][] = []
  const found: [string, SeenFile][] = []
  const folders: string[] = []
  // Sorted, a folder comes before all that lies in it.
  for (const place of places.toSorted()) {
    const seen = seenAt(place)
    if (seen) named.push([place, seen])
    else if (!folders.some((folder) => isAtOrIn(folder, place))) {
      folders.push(place)
      found.push(...filesBelow(place, isLate))
    }
  }
  return [...named, ...found.toSorted(([, one], [, other]) => one.size - other.size)]
}

function filesBelow(root: string, isLate: () => boolean): [string, SeenFile][] {
  const files: [string, SeenFile][] = []
  const waiting = [root]
  for (let folder = waiting.pop(); folder !== undefined && !isLate(); folder = waiting.pop()) {
    for (const entry of entriesOf(folder)) {
      const place = folder + path.sep + entry.name
      if (entry.isDirectory()) {
        if (!SKIPPED.has(entry.name)) waiting.push(place)
      } else if (entry.isFile() && isTheWork(entry.name)) {
        const seen = seenAt(place)
        if (seen) files.push([place, seen])
        if (files.length === FILES_PER_FOLDER) return files
      }
    }
  }
  return files
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    // Gone, closed to this account, or no folder.
    return []
  }
}

function seenAt(file: string): SeenFile | undefined {
  try {
    const stats = lstatSync(file, { throwIfNoEntry: false })
    return stats?.isFile() ? { changedAt: stats.ctimeMs, mode: stats.mode, size: stats.size } : undefined
  } catch {
    return undefined // it can't be looked at, and so not be kept
  }
}

const BLOCK_BYTES = 1024 * 1024

/** Reads one file after another into large blocks: thousands of small ones take longer to make than to fill. */
function createReader() {
  let block = new Uint8Array(0)
  let used = 0
  /** Nothing for a file that is shorter by now, or closed. */
  return (file: string, size: number): Read | undefined => {
    if (size > block.length - used) {
      block = new Uint8Array(Math.max(size, BLOCK_BYTES))
      used = 0
    }
    const bytes = block.subarray(used, used + size)
    const real = fill(bytes, file)
    if (real === undefined) return undefined
    used += size
    return { bytes, real }
  }
}

/** Answers where the file lies that the bytes are from. */
function fill(bytes: Uint8Array, file: string): string | undefined {
  try {
    const descriptor = openSync(file, 'r')
    try {
      for (let at = 0; at < bytes.length;) {
        const count = readSync(descriptor, bytes, at, bytes.length - at, at)
        if (!count) return undefined
        at += count
      }
      return whereIsOpen(descriptor, file)
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return undefined // it can't be read, and so not be kept
  }
}
