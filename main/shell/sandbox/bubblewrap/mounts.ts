import { lstatSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { accessAt, holds, type Access, type HeldPlace } from '../held-places.ts'

/** One change to the disk that a program sees, which begins as the whole disk. */
export type Mount = {
  path: string
  access: Access
  isFolder: boolean
  /** A closed folder that holds open ones: a program passes through it and cannot list it. */
  isPassage?: true
  /** Its source lies where programs of the agent may put a link in its place. */
  couldBeSwapped?: true
  mayVanish?: true
}

/** The fewest mounts that give each place its access, outermost first: every mount costs each program time. */
export function planMounts(held: readonly HeldPlace[], wholeDisk: Access = 'read'): Mount[] {
  const mounts: Mount[] = []
  for (const place of withSealedFolders(held, wholeDisk)) {
    const around = accessAt(mounts, path.dirname(place.path), wholeDisk)
    const known = mounts.find((mount) => mount.path === place.path)
    const stats = lstatSync(place.path, { throwIfNoEntry: false })
    if (!stats || stats.isSymbolicLink() || known || place.access === around) continue
    if (around === 'write') mounts.push(...foldersOnTheWay(mounts, place.path))
    if (place.access !== 'closed')
      for (const mount of mounts)
        if (mount.access === 'closed' && mount.path !== place.path && holds(mount.path, place.path)) mount.isPassage = true
    mounts.push({
      path: place.path,
      access: place.access,
      isFolder: stats.isDirectory(),
      ...(around === 'write' && { couldBeSwapped: true }),
      ...(place.mayVanish && { mayVanish: true }),
    })
  }
  return mounts
}

/**
 * A folder with a held place somewhere in it could be moved away, and the place with it, out of its rule. What
 * something is mounted on cannot be moved, so each folder on the way gets a mount of itself.
 */
function foldersOnTheWay(mounts: readonly Mount[], place: string): Mount[] {
  const on: Mount[] = []
  for (let folder = path.dirname(place); folder !== '/' && !mounts.some((mount) => mount.path === folder); folder = path.dirname(folder))
    on.unshift({ path: folder, access: 'write', isFolder: true, couldBeSwapped: true })
  return on
}

/**
 * No mount can stand where nothing lies, nor on a link. A folder that may be changed and in which something must not
 * appear, or a link must stay, takes and loses no entries at all; what it has stays as open as it was.
 */
function withSealedFolders(held: readonly HeldPlace[], wholeDisk: Access): HeldPlace[] {
  const sealed = new Set<string>()
  for (const { isLink, path: place, staysMissing } of held) {
    if (!isLink && (!staysMissing || existsAt(place))) continue
    let folder = path.dirname(place)
    while (!existsAt(folder)) folder = path.dirname(folder)
    if (accessAt(held, folder, wholeDisk) === 'write') sealed.add(folder)
  }
  if (sealed.size === 0) return [...held]
  const places = new Map(held.map((place) => [place.path, place]))
  for (const folder of sealed) {
    for (const name of readdirSync(folder)) {
      const entry = path.join(folder, name)
      if (!places.has(entry)) places.set(entry, { path: entry, access: 'write' })
    }
    places.set(folder, { path: folder, access: 'read' })
  }
  const depthOf = (place: string) => place.split(path.sep).length
  return [...places.values()].toSorted((one, other) => depthOf(one.path) - depthOf(other.path))
}

const existsAt = (place: string) => lstatSync(place, { throwIfNoEntry: false }) !== undefined
