import { readdirSync } from 'node:fs'
import path from 'node:path'
import type { Rule } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { canonicalizeThroughMissing, isAtOrIn } from '../../permissions/places/host-paths.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { NativeReach } from '../../base/call-context.ts'

export type Access = 'closed' | 'read' | 'write'
/** Where a program's access may change from what the folder around it has. */
export type HeldPlace = {
  path: string
  access: Access
  /** Nothing may come to lie here either: it would run when the person logs in. */
  staysMissing?: true
  /** Another program's, which may be gone at any moment. */
  mayVanish?: true
}

/**
 * Every place at which a reach says something of its own, outermost first. Places are real paths: a sandbox
 * judges where a path leads, not how it was written.
 */
export function heldPlaces({ readOnly, readWrite, rules }: NativeReach): HeldPlace[] {
  const own = [...realPaths(readOnly).map(given('read')), ...realPaths(readWrite).map(given('write'))]
  const places = new Map([...placesOfRules(rules), ...own].map((place) => [place.path, place]))
  return [...places.values()].toSorted((one, other) => depthOf(one.path) - depthOf(other.path) || (one.path < other.path ? -1 : 1))
}

/** Looked up once for each rule set, like the links of its rules, and forgotten with it: a call may start many programs. */
const knownPlaces = new WeakMap<NativeReach['rules'], HeldPlace[]>()

function placesOfRules(rules: NativeReach['rules']): HeldPlace[] {
  const known = knownPlaces.get(rules)
  if (known) return known
  const places = new Map<string, HeldPlace>()
  for (const rule of rules.rules)
    for (const place of realPaths(placesOf(rule))) {
      if (places.has(place)) continue
      const access = accessBy(rules, place)
      const staysMissing = rule.source === 'system' && rule.level === 'never' && !rule.appData && access !== 'write'
      places.set(place, { path: place, access, ...(staysMissing && { staysMissing }) })
    }
  knownPlaces.set(rules, [...places.values()])
  return [...places.values()]
}

const given = (access: Access) => (place: string) => ({ path: place, access })
const depthOf = (place: string) => place.split(path.sep).filter(Boolean).length
/** A path that cannot be followed leads no program anywhere either. */
const realPaths = (given: readonly string[]) => given.flatMap((place) => canonicalizeThroughMissing(place) ?? [])

export function accessBy(rules: NativeReach['rules'], place: string): Access {
  if (reachOf(rules, place, 'read').level !== 'allow') return 'closed'
  return reachOf(rules, place, 'write').level === 'allow' ? 'write' : 'read'
}

function placesOf({ dotEntries, path: folder }: Rule): string[] {
  if (!dotEntries) return [folder]
  try {
    return readdirSync(folder).flatMap((name) => (name.startsWith('.') ? [path.join(folder, name)] : []))
  } catch {
    // Nothing lies there that could be held.
    return []
  }
}

/** What a program may do at a path, by the closest place around it; `otherwise` outside all of them. */
export function accessAt(places: readonly HeldPlace[], hostPath: string, otherwise: Access): Access {
  return places.findLast((place) => isAtOrIn(place.path, hostPath))?.access ?? otherwise
}
