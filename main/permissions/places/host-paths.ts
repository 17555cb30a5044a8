import { lstatSync, readdirSync, realpathSync, statSync, type Dirent, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { wayBelow } from '@tesselwick/shared/host-path-within.ts'
import { codeOf, MAX_LINKS, withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { fromBytes, inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { isOnSilentDisk, linkTarget, stepsTo } from '../../base/disks/silent-disks.ts'

// Resolves paths on this computer, and looks up what is there.

/** How a system spells and compares paths. Tests use this to judge paths of another system. */
export type PathSystem = {
  platform: NodeJS.Platform
  /**
   * The real path, as far as it exists; null if it can't be resolved. Pass the same `seen` for many paths at once, so that they share what
   * was looked up.
   */
  canonical: (hostPath: string, seen?: SeenPlaces) => string | null
  /** All links that are followed on the way to a path. */
  linksOn: (hostPath: string) => string[]
}

export const THIS_SYSTEM: PathSystem = {
  platform: process.platform,
  canonical: (hostPath, seen) => canonicalizeThroughMissing(hostPath, seen && ((at) => seenPlace(at, seen))),
  linksOn,
}

/** The names in a folder, and where paths lead that were resolved together. */
type SeenPlaces = { folder: string; names: Set<string> | undefined; places: Map<string, string | undefined> }

/** For resolving many paths in one folder, most of which don't exist on a given computer. Listing the folder once saves a look at each. */
export const seenFrom = (folder: string): SeenPlaces => ({ folder, names: namesIn(folder), places: new Map() })

function namesIn(folder: string) {
  // Other systems also find a name in different letter case.
  if (process.platform !== 'linux') return undefined
  try {
    return new Set(readdirSync(folder))
  } catch {
    // The folder can't be listed, but what is in it may still be open.
    return undefined
  }
}

function seenPlace(hostPath: string, { folder, names, places }: SeenPlaces): string | undefined {
  if (!places.has(hostPath)) {
    const [name] = wayBelow(folder, hostPath, '/')?.split('/', 1) ?? []
    places.set(hostPath, name && names?.has(name) === false ? undefined : realPath(hostPath))
  }
  return places.get(hostPath)
}

export const pathModuleFor = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix)

/**
 * The real path: follows every link, and appends the names that don't exist yet. A link to a missing file is followed as well, since
 * writing through it would create that file. Returns null for circular links, a file in the middle of the path, or a folder that may not be
 * looked into. The caller must then refuse instead of guessing.
 */
export function canonicalizeThroughMissing(hostPath: string, resolve: (hostPath: string) => string | undefined = realPath): string | null {
  let existing = path.resolve(hostPath)
  let missing: string[] = []
  for (let links = 0; ;) {
    let leadsNowhere = false
    try {
      const real = resolve(existing)
      if (real !== undefined) return path.join(real, ...missing)
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') return null
      leadsNowhere = true
    }
    const parent = path.dirname(existing)
    if (parent === existing) return null
    const target = leadsNowhere ? linkTarget(existing) : undefined
    if (target === undefined) {
      missing.unshift(path.basename(existing))
      existing = parent
      continue
    }
    const folder = ++links > MAX_LINKS ? null : canonicalizeThroughMissing(parent, resolve)
    if (folder === null) return null
    existing = path.resolve(folder, target, ...missing)
    missing = []
  }
}

function realPath(hostPath: string): string | undefined {
  if (isOnSilentDisk(hostPath)) throw withCode('ETIMEDOUT', `the disk of ${hostPath} doesn't answer`)
  // Most folders named in rules don't exist, and an error costs ten times as much as a check.
  const place = inBytes(hostPath)
  if (!lstatSync(place, { throwIfNoEntry: false })) return undefined
  return typeof place === 'string' ? realpathSync.native(place) : fromBytes(realpathSync.native(place, 'buffer'))
}

function linksOn(hostPath: string): string[] {
  return Array.from(stepsTo(hostPath)).flatMap(({ at, target }) => (target === undefined ? [] : [at]))
}

/** Where a path leads if only the links that `mayFollow` allows are followed; undefined if there is any other link on the way. */
export function placeByLinks(hostPath: string, mayFollow: (link: string) => boolean, follow = true): string | undefined {
  let place = path.resolve(hostPath)
  for (let links = 0; links <= MAX_LINKS; links++) {
    const [link] = linksOn(follow ? place : path.dirname(place))
    if (link === undefined) return place
    const target = mayFollow(link) ? linkTarget(link) : undefined
    if (target === undefined) return undefined
    place = path.join(path.resolve(path.dirname(link), target), path.relative(link, place))
  }
  return undefined
}

/** Read only once, because the interpreter hides the environment from whatever runs under its commands. */
const SYSTEM_DRIVE = process.env['SystemDrive'] ?? 'C:'

/** Whether a folder is the root of a disk for which the agent can't ask. Other drives on Windows can be asked for like any folder. */
export function isClosedDiskRoot(folder: string, platform: NodeJS.Platform = process.platform, systemDrive = SYSTEM_DRIVE): boolean {
  if (platform !== 'win32') return path.posix.resolve(folder) === '/'
  const drive = /^([a-z]):[\\/]?$/i.exec(folder)?.[1]
  if (drive) return drive.toLowerCase() === systemDrive.charAt(0).toLowerCase()
  return path.win32.parse(folder).root !== '' && path.win32.resolve(folder) === path.win32.parse(path.win32.resolve(folder)).root
}

/**
 * The entries of a folder; none if it can't be listed. Only for finding and judging places: an agent may have swapped the folder, so it must
 * never be told these names. To tell it names, hold the folder. Names that are no text are as `inBytes` takes them.
 */
export function entriesNow(folder: string): Dirent[] {
  if (isOnSilentDisk(folder)) return []
  try {
    const entries = readdirSync(inBytes(folder), { withFileTypes: true })
    if (!entries.some(({ name }) => name.includes('\ufffd'))) return entries
    const exact = readdirSync(inBytes(folder), { withFileTypes: true, encoding: 'buffer' })
    return exact.map((entry) => Object.assign(entry, { name: fromBytes(entry.name), parentPath: folder }))
  } catch {
    return []
  }
}

/** The same without waiting for the disk. */
export const entriesAt = async (folder: string): Promise<Dirent[]> =>
  isOnSilentDisk(folder) ? [] : readdir(folder, { withFileTypes: true }).catch(() => [])

/** What is at a path, with links followed; undefined if nothing is there, the app may not look or the disk doesn't answer. */
export function statsAt(hostPath: string): Stats | undefined {
  if (isOnSilentDisk(hostPath)) return undefined
  try {
    return statSync(inBytes(hostPath))
  } catch {
    return undefined
  }
}
