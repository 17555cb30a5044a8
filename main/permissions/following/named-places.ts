import path from 'node:path'
import { comparedPath } from '@tesselwick/shared/host-path-within.ts'
import type { PermissionSettings } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import type { Move } from '../../base/files/moves.ts'
import { givenPaths } from '../grants/given.ts'
import { canonicalizeThroughMissing } from '../places/host-paths.ts'
import { closes, reachOf } from '../rules/reach.ts'
import type { StandingRules } from '../rules/standing-rules.ts'
import { isForNothing } from './permissions-after.ts'

/**
 * Whether permissions may change with a move: they name what was moved or something in it, or it goes into the trash from a closed folder.
 * Almost no file is concerned, and this tells so without looking at a disk.
 */
export function mayConcern(standing: StandingRules, { from, kind, to }: Move): boolean {
  const { isOutdated, places } = namedPlaces(standing)
  if (isOutdated || places.has(keyOf(from)) || places.has(keyOf(to))) return true
  return kind === 'trashed' && reachOf(standing.rules, from, 'read').level === 'never'
}

type NamedPlaces = {
  /** What permissions name and everything on the way there, both as written and with links followed. */
  places: ReadonlySet<string>
  /** Whether a rule is for something that is gone for good, so that the next move removes it. */
  isOutdated: boolean
}
const known = new WeakMap<StandingRules, NamedPlaces>()

function namedPlaces(standing: StandingRules): NamedPlaces {
  const before = known.get(standing)
  if (before) return before
  const { rules, settings } = standing
  const places = new Set<string>()
  const realFolders = new Map<string, string>()
  const add = (place: string) => {
    if (places.has(keyOf(place))) return
    places.add(keyOf(place))
    const folder = path.dirname(place)
    if (folder === place) return
    add(folder)
    const real = realFolders.get(folder) ?? canonicalizeThroughMissing(folder) ?? folder
    realFolders.set(folder, real)
    if (real !== folder) add(path.join(real, path.basename(place)))
  }
  namedIn(settings).forEach(add)
  for (const { dotEntries, level, path: place } of rules.rules) if (closes(level) && !dotEntries) add(place)
  // What limits agents also follows what such a link leads to.
  for (const { level, path: place } of settings.folders) if (level !== 'allow') add(canonicalizeThroughMissing(place) ?? place)
  const now = { places, isOutdated: settings.folders.some(isForNothing) }
  known.set(standing, now)
  return now
}

const namedIn = (settings: PermissionSettings): string[] => [
  ...settings.folders.map((rule) => rule.path),
  ...givenPaths(settings),
  ...Object.values(settings.chats).flatMap(({ denials }) => denials.map(({ target }) => target)),
]

const keyOf = (place: string) => comparedPath(place, process.platform)
