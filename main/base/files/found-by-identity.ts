import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from './identity.ts'

/** In a folder with more entries than this, the search is given up. */
const MOST_BESIDE = 5000
const AT_ONCE = 16

/**
 * Finds a thing that another program renamed or moved nearby, by its identity on the disk. Looks beside where it was, then beside the nearest
 * folder above that still exists, in case a folder around it was renamed. With `isNear`, also one folder up and one down. Returns undefined
 * if it isn't found. Only call this for a disk that has just responded.
 */
export async function findByIdentity(
  identity: FileIdentity,
  { was, isNear = false }: { was: string; isNear?: boolean },
): Promise<string | undefined> {
  const holder = await nearestFolder(path.dirname(was))
  const beside = await entriesOf(holder)
  /** What led from the missing folder to the thing; empty if the thing's own folder still exists. */
  const below = path.relative(holder, was).split(path.sep).slice(1)
  const found = await firstWith(
    identity,
    beside.map(({ at }) => path.join(at, ...below)),
  )
  if (found !== undefined || !isNear) return found
  const up = await entriesOf(path.dirname(holder))
  const down = await fewAtOnce(
    beside.filter(({ isFolder }) => isFolder),
    AT_ONCE,
    ({ at }) => entriesOf(at),
  )
  return firstWith(
    identity,
    [...up, ...down.flat()].slice(0, MOST_BESIDE).map(({ at }) => at),
  )
}

async function firstWith(identity: FileIdentity, places: readonly string[]): Promise<string | undefined> {
  const found = await fewAtOnce(places, AT_ONCE, (place) => identityOf(place).catch(() => null))
  return places.find((_, index) => isSameFileIdentity(found[index], identity))
}

async function nearestFolder(folder: string): Promise<string> {
  const parent = path.dirname(folder)
  return folder === parent || (await identityOf(folder).catch(() => null)) ? folder : nearestFolder(parent)
}

type Entry = { at: string; isFolder: boolean }

async function entriesOf(folder: string): Promise<Entry[]> {
  // A folder that can't be listed can't be searched.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.slice(0, MOST_BESIDE).map((entry) => ({ at: path.join(folder, entry.name), isFolder: entry.isDirectory() }))
}
