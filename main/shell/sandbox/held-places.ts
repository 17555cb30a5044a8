import { statSync } from 'node:fs'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { entriesNow, pathModuleFor, THIS_SYSTEM, type PathSystem } from '../../permissions/places/host-paths.ts'
import { linksToHeld, reachOf, realPlaceOf } from '../../permissions/rules/reach.ts'
import type { NativeReach } from '../../base/turns/call-context.ts'

export type Access = 'closed' | 'read' | 'write'
/** A place where a program's access may differ from that of the surrounding folder. */
export type HeldPlace = {
  path: string
  access: Access
  /**
   * Set for a place that must stay as it is but can't be replaced by a mount. `missing` means that nothing may be created here, because the
   * person's programs would run it. `link` means that a rule finds a closed place through this link. If it were replaced or removed, that
   * place would be open.
   */
  stays?: 'missing' | 'link'
}

/** The disk on which the places are looked up. `isItself` is true for an entry that is known not to be a link. */
type DiskOfPlaces = { system: PathSystem; list: (folder: string) => { name: string; isItself?: boolean }[] }
const THIS_DISK: DiskOfPlaces = {
  system: THIS_SYSTEM,
  list: (folder) => entriesNow(folder).map((entry) => ({ name: entry.name, isItself: entry.isFile() || entry.isDirectory() })),
}

/**
 * All places for which a reach has its own access, outermost first. These are real paths, because a sandbox judges where a path leads and
 * not how it is written.
 */
export function heldPlaces(reach: NativeReach, disk = THIS_DISK): HeldPlace[] {
  const { forToolsOnly = [], readOnly, readWrite, rules, unlessLinked = [] } = reach
  const changed = [...realPaths(readWrite, disk), ...unlessLinked.filter((place) => disk.system.canonical(place) === place)]
  const own = [...realPaths(readOnly, disk).map(given('read')), ...changed.map(given('write'))]
  const places = new Map([...placesOfRules(rules, disk), ...own].map((place) => [place.path, place]))
  const { platform } = disk.system
  const sorted = () => outermostFirst([...places.values()], (place) => place.path, pathModuleFor(platform).sep)
  const around = sorted()
  const narrower = realPaths(forToolsOnly, disk).filter((place) => accessAmongPlaces(around, place, 'read', platform) === 'write')
  for (const place of narrower) places.set(place, { path: place, access: 'read' })
  return narrower.length ? sorted() : around
}

/** Sorts by depth. Places at the same depth keep their order. */
export function outermostFirst<Item>(items: readonly Item[], placeOf: (item: Item) => string, separator = '/'): Item[] {
  const depths = new Map(items.map((item) => [item, placeOf(item).split(separator).filter(Boolean).length]))
  return items.toSorted((one, other) => (depths.get(one) ?? 0) - (depths.get(other) ?? 0))
}

/**
 * The places for each rule set, dropped together with it. A call may start many programs, so they are looked up only once. If a rule is
 * added, or something new appears in a folder with a rule for its hidden entries, they are looked up again.
 */
const knownPlaces = new WeakMap<NativeReach['rules'], { places: HeldPlace[]; changedAt: string }>()
const changedAt = (rules: NativeReach['rules']) =>
  [
    rules.rules.length,
    ...rules.rules
      .flatMap((rule) => (rule.dotEntries ? (realPlaceOf(rules, rule) ?? []) : []))
      .map((place) => statSync(place, { bigint: true, throwIfNoEntry: false })?.mtimeNs),
  ].join()

function placesOfRules(rules: NativeReach['rules'], disk: DiskOfPlaces): HeldPlace[] {
  const now = disk === THIS_DISK ? changedAt(rules) : ''
  const known = disk === THIS_DISK ? knownPlaces.get(rules) : undefined
  if (known?.changedAt === now) return known.places
  const places = new Map<string, HeldPlace>()
  for (const rule of rules.rules)
    for (const place of placesOf(rule, rules, disk)) {
      if (places.has(place)) continue
      const access = accessByRules(rules, place, disk.system)
      const runsAsPerson = rule.source === 'system' ? rule.level === 'never' : rule.source === 'place' && rule.level === 'readOnly'
      const staysMissing = ((runsAsPerson && !rule.appData) || rule.keeps === 'repository') && access !== 'write'
      places.set(place, { path: place, access, ...(staysMissing && { stays: 'missing' }) })
    }
  for (const { at } of linksToHeld(rules, disk.system)) places.set(at, { path: at, access: 'read', stays: 'link' })
  if (disk === THIS_DISK) knownPlaces.set(rules, { places: [...places.values()], changedAt: now })
  return [...places.values()]
}

const given = (access: Access) => (place: string) => ({ path: place, access })
/** Leaves out paths that can't be resolved, since programs can't follow them either. */
const realPaths = (places: readonly string[], { system }: DiskOfPlaces) => places.flatMap((place) => system.canonical(place) ?? [])

export function accessByRules(rules: NativeReach['rules'], place: string, system?: PathSystem): Access {
  if (reachOf(rules, place, 'read', system).level !== 'allow') return 'closed'
  return reachOf(rules, place, 'write', system).level === 'allow' ? 'write' : 'read'
}

function placesOf(rule: Rule, rules: NativeReach['rules'], { list, system }: DiskOfPlaces): string[] {
  const place = realPlaceOf(rules, rule, system)
  if (place === undefined || !rule.dotEntries) return place === undefined ? [] : [place]
  try {
    // Avoids resolving entries that aren't links: a home folder can have hundreds.
    return list(place).flatMap(({ isItself, name }) => {
      const entry = pathModuleFor(system.platform).join(place, name)
      return name.startsWith('.') ? ((isItself ? entry : system.canonical(entry)) ?? []) : []
    })
  } catch {
    // Nothing is there to protect.
    return []
  }
}

/** What a program may do at a path, as the closest place around it says. Outside of all places, `otherwise`. */
export function accessAmongPlaces(places: readonly HeldPlace[], hostPath: string, otherwise: Access, platform?: NodeJS.Platform): Access {
  return places.findLast((place) => isAtOrIn(place.path, hostPath, platform))?.access ?? otherwise
}
