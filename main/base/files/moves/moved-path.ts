import path from 'node:path'
import { fileUrlOf, hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { realPathOf } from '../real-path.ts'
import { isOnSilentDisk } from '../../disks/silent-disks.ts'
import { placeAfter, type Places } from './move-trail.ts'

/** Where a stored path leads after a move, also if it leads through links. Paths that weren't concerned stay as they are. */
export function movedPath(place: string, move: Places): string {
  const plain = placeAfter(place, move)
  if (plain !== undefined) return plain
  const name = path.basename(move.from)
  for (let around = place; around !== path.dirname(around); around = path.dirname(around)) {
    const folder = path.dirname(around)
    // Resolving links takes time, so only look where the moved name is.
    if (path.basename(around) !== name || realPath(folder) !== path.dirname(move.from)) continue
    return seenFrom(folder, move.to) + place.slice(around.length)
  }
  return place
}

/** A real path as it is seen from a folder: through the same links, as far as they lead there. */
function seenFrom(folder: string, real: string): string {
  const below = hostPathWithin(realPath(folder) ?? folder, real)
  if (below !== null) return path.join(folder, below)
  const above = path.dirname(folder)
  return above === folder ? real : seenFrom(above, real)
}

/** A `file:` address after `where` has given its path a new place. Others stay as they are. */
export function movedAddress(address: string, where: (place: string) => string): string {
  const place = hostPathOfFileUrl(address)
  const now = place && where(place)
  return now === place || !now ? address : fileUrlOf(now) + (/[?#].*$/s.exec(address)?.[0] ?? '')
}

/** The path with links followed, as far as it still exists. */
export function realPathThroughMissing(place: string): string {
  const parent = path.dirname(place)
  return parent === place ? place : path.join(realPath(parent) ?? realPathThroughMissing(parent), path.basename(place))
}

/** Undefined if nothing is there, it can't be looked at, or its disk doesn't answer. */
export const realPath = (place: string): string | undefined => (isOnSilentDisk(place) ? undefined : realPathOf(place))
