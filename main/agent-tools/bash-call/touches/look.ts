import type { Dirent, Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import type { FileTouch } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { isTheWork, SKIPPED } from './the-work.ts'

type SeenFile = { mtimeMs: number; size: number }

/** The files in a set of places at one moment. */
export type Look = {
  /** By host path, in the order in which they were found. */
  files: Map<string, SeenFile>
  /** Whether the walk stopped at its limit before the end. */
  isPartial: boolean
}

/** The most files that are looked at below one place. */
export const FILES_PER_FOLDER = 5000

export async function snapshotPlaces(places: readonly string[]): Promise<Look> {
  const look: Look = { files: new Map(), isPartial: false }
  for (const place of places) await addFolder(place, look)
  return look
}

async function addFolder(root: string, look: Look) {
  const waiting = [root]
  let room = FILES_PER_FOLDER
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const entries = await entriesOf(folder)
    // A place can also be a single file.
    if (!entries) await addFiles(folder === root ? [root] : [], look)
    const files: string[] = []
    for (const entry of entries ?? []) {
      const place = path.join(folder, entry.name)
      if (entry.isDirectory()) {
        if (!SKIPPED.has(entry.name)) waiting.push(place)
      } else if (entry.isFile() && isTheWork(place)) files.push(place)
    }
    const taken = files.slice(0, room)
    await addFiles(taken, look)
    room -= taken.length
    if (room === 0 && (files.length > taken.length || waiting.length > 0)) {
      look.isPartial = true
      return
    }
  }
}

async function entriesOf(folder: string): Promise<Dirent[] | undefined> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch {
    return undefined
  }
}

/** Enough files at once to keep the disk busy without blocking this process. */
const AT_ONCE = 200

async function addFiles(files: readonly string[], { files: seen }: Look) {
  for (let from = 0; from < files.length; from += AT_ONCE) {
    const some = files.slice(from, from + AT_ONCE)
    const stats = await Promise.all(some.map((file) => lstatOrUndefined(file)))
    for (const [index, found] of stats.entries()) if (found?.isFile()) seen.set(some[index], { mtimeMs: found.mtimeMs, size: found.size })
  }
}

/** Returns nothing if the path is missing or can't be read. */
export const lstatOrUndefined = (hostPath: string): Promise<Stats | undefined> => lstat(hostPath).catch(() => undefined)

/** File times are only as fine as the system's clock tick. */
const TICK_MS = 20
/** Some disks store times only to two seconds. */
const COARSE_DISK_MS = 2000

/** Whether a file time can be later than a moment, given how coarse disk times are. */
export const isSince = (diskTimeMs: number, moment: number): boolean =>
  diskTimeMs >= moment - (diskTimeMs % 1000 === 0 ? COARSE_DISK_MS : TICK_MS)

/** Returns what happened to files between two looks at the same places. */
export function changesBetween(before: Look, after: Look, startedAt: number): FileTouch[] {
  const isPartial = before.isPartial || after.isPartial
  const touches: FileTouch[] = []
  for (const [file, seen] of after.files) {
    const known = before.files.get(file)
    if (known) {
      if (known.mtimeMs !== seen.mtimeMs || known.size !== seen.size) touches.push({ change: 'changed', path: file, via: 'disk' })
    } else if (!isPartial || isSince(seen.mtimeMs, startedAt)) touches.push({ change: 'created', path: file, via: 'disk' })
  }
  if (!isPartial)
    for (const file of before.files.keys()) if (!after.files.has(file)) touches.push({ change: 'deleted', path: file, via: 'disk' })
  return touches
}
