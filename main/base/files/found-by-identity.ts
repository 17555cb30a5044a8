import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isOnSilentDisk } from '../disks/silent-disks.ts'
import { identityOf, isSameFileIdentity, isStillSameFile, type FileIdentity } from './identity.ts'

/** In a folder with more entries than this, the search is given up. */
const MOST_BESIDE = 5000
const AT_ONCE = 16

type Search = {
  was: string
  /** Looks one folder up and one down, too. */
  isNear?: boolean
  /** It is a folder, so files needn't be looked at. */
  isFolder?: boolean
  /** The thing's disk may have been connected again elsewhere. */
  isOnAnyDisk?: boolean
}

/**
 * Finds a thing that another program renamed or moved nearby, by its identity on the disk. Returns undefined if it isn't found. Only call this
 * for a disk that has just responded.
 */
export async function findByIdentity(identity: FileIdentity, { isOnAnyDisk = false, ...search }: Search): Promise<string | undefined> {
  const isIt = isOnAnyDisk ? isStillSameFile : isSameFileIdentity
  return findAround(search, async (place) => isIt(identity, await identityOf(place).catch(() => null)))
}

/**
 * Finds a thing that was renamed or moved nearby. Looks beside where it was, then beside the nearest folder above that still exists, in case a
 * folder around it was renamed.
 */
export async function findAround(
  { was, isFolder = false, isNear = false }: Omit<Search, 'isOnAnyDisk'>,
  isIt: (place: string) => Promise<boolean>,
): Promise<string | undefined> {
  const holder = await nearestFolder(path.dirname(was))
  const beside = await entriesOf(holder)
  /** What led from the missing folder to the thing; empty if the thing's own folder still exists. */
  const below = path.relative(holder, was).split(path.sep).slice(1)
  const firstOf = async (places: readonly string[]) => {
    const found = await fewAtOnce(
      places.filter((place) => !isOnSilentDisk(place)),
      AT_ONCE,
      async (place) => ((await isIt(place)) ? place : undefined),
    )
    return found.find((place) => place !== undefined)
  }
  const found = await firstOf(beside.map(({ at }) => path.join(at, ...below)))
  if (found !== undefined || !isNear) return found
  const up = await entriesOf(path.dirname(holder))
  const down = await fewAtOnce(
    beside.filter((entry) => entry.isFolder && !isOnSilentDisk(entry.at)),
    AT_ONCE,
    ({ at }) => entriesOf(at),
  )
  const near = [...(below.length ? beside : []), ...up, ...down.flat()].filter((entry) => !isFolder || entry.isFolder)
  return firstOf(near.slice(0, MOST_BESIDE).map(({ at }) => at))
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
