import { lstatSync, readdirSync, readlinkSync, realpathSync, statSync, type Stats } from 'node:fs'
import path from 'node:path'
import { wayBelow } from '@tesselwick/shared/host-path-within.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'

// Where paths of this computer lead, and what lies there.

/** As many links in a row as systems follow. */
const MAX_LINKS = 40

/** How a system spells and compares paths; tests judge another system's paths with it. */
export type PathSystem = {
  platform: NodeJS.Platform
  /** Where a path really is, as far as it exists; null where that cannot be told. Those asked for at one moment share what was seen. */
  canonical: (hostPath: string, seen?: SeenPlaces) => string | null
  /** Every link that is followed on the way there. */
  linksOn: (hostPath: string) => string[]
}

export const THIS_SYSTEM: PathSystem = {
  platform: process.platform,
  canonical: (hostPath, seen) => canonicalizeThroughMissing(hostPath, seen && ((at) => seenPlace(at, seen))),
  linksOn,
}

/** What a folder holds, and where paths that were asked for at the same moment lead. */
type SeenPlaces = { folder: string; names: Set<string> | undefined; places: Map<string, string | undefined> }

/** For many paths in one folder, most of which lie on few computers: one list of it spares a look at each. */
export const seenFrom = (folder: string): SeenPlaces => ({ folder, names: namesIn(folder), places: new Map() })

function namesIn(folder: string) {
  // Others find a name also by other letters.
  if (process.platform !== 'linux') return undefined
  try {
    return new Set(readdirSync(folder))
  } catch {
    // What lies in it may be open all the same.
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

export const pathsOf = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix)

/**
 * Where a path really is: every link on it followed, and the names that do not exist yet put back
 * below. A link to a file that does not exist counts as a link, since a write through it would make that
 * file. Null where links go in circles, a file lies in the middle or a folder may not be looked into:
 * the caller then refuses instead of guessing.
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

/** Nothing where nothing lies: most folders that rules name are on few computers, and an error costs ten times a look. */
const realPath = (hostPath: string) => (lstatSync(hostPath, { throwIfNoEntry: false }) ? realpathSync.native(hostPath) : undefined)

/** Steps that a link's own text names (".." among them) are walked like those of the path. */
function linksOn(hostPath: string): string[] {
  const links: string[] = []
  const { root } = path.parse(path.resolve(hostPath))
  const names = path.resolve(hostPath).slice(root.length).split(path.sep)
  for (let at = root; names.length > 0 && links.length < MAX_LINKS;) {
    const step = path.join(at, names.shift() ?? '')
    const target = linkTarget(step)
    if (target === undefined) {
      at = step
      continue
    }
    links.push(step)
    const from = path.isAbsolute(target) ? path.parse(target).root : at
    names.unshift(...target.slice(path.isAbsolute(target) ? from.length : 0).split(path.sep))
    at = from
  }
  return links
}

/** Where a path leads by way of those links alone that `mayFollow` allows; nothing where there is another one on the way. */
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

function linkTarget(hostPath: string) {
  try {
    return lstatSync(hostPath, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(hostPath) : undefined
  } catch {
    // Nothing that can be looked at lies there, which is what the caller takes it for.
    return undefined
  }
}

/** Read once: the interpreter keeps the environment from whatever runs under its commands. */
const SYSTEM_DRIVE = process.env['SystemDrive'] ?? 'C:'

/** A disk's own root that the person is never asked for. Another drive of Windows is asked for like any folder. */
export function isClosedDiskRoot(folder: string, platform: NodeJS.Platform = process.platform, systemDrive = SYSTEM_DRIVE): boolean {
  if (platform !== 'win32') return path.posix.resolve(folder) === '/'
  const drive = /^([a-z]):[\\/]?$/i.exec(folder)?.[1]
  if (drive) return drive.toLowerCase() === systemDrive.charAt(0).toLowerCase()
  return path.win32.parse(folder).root !== '' && path.win32.resolve(folder) === path.win32.parse(path.win32.resolve(folder)).root
}

/** What lies at a path, links followed; nothing where there is none or it may not be looked at. */
export function statsAt(hostPath: string): Stats | undefined {
  try {
    return statSync(hostPath)
  } catch {
    return undefined
  }
}
