import { lstatSync } from 'node:fs'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../contracts.ts'
import { canonicalIn, hostPathIn } from '../paths/layout.ts'
import { appDataBounds } from '../paths/layout-rules.ts'
import { pathRefusal } from '../paths/refusals.ts'
import { shellPath } from '../paths/spelling.ts'
import { heldPlaces } from '../sandbox/held-places.ts'

// Paths that the agent names to commands which look at the disk themselves.

/** Why the agent may not read what it names, judged as written and where it really lies, or nothing. */
export function operandRefusal(layout: Layout, shellPathGiven: string, { follow = false } = {}): string | undefined {
  const asNamed = pathRefusal(layout, shellPathGiven, 'read')
  if (asNamed !== undefined) return asNamed
  const hostPath = hostPathIn(layout, shellPathGiven)
  const real = canonicalIn(layout, hostPath, { follow })
  if (real === null) return `${JSON.stringify(shellPathGiven)} can't be followed to where it leads. Use the path it stands for.`
  return real === hostPath ? undefined : pathRefusal(layout, shellPath(real), 'read')
}

/** What a walk that no sandbox holds leaves out; the deepest of these folders that holds a path decides. */
export type WalkBounds = {
  closed: string[]
  /** Closed as well, and not worth a word: the app's own data lies in the way of every walk of the home folder. */
  unmentioned: string[]
  open: string[]
}

export function walkBounds(layout: Layout): WalkBounds {
  const own = appDataBounds(layout)
  const ruled = heldPlaces({ readOnly: [], readWrite: [], rules: layout.rules })
  const isClosed = (place: string) => reachOf(layout.rules, place, 'list').level !== 'allow'
  const places = ruled.map((place) => place.path)
  return {
    closed: places.filter((place) => isClosed(place) && !own.closed.includes(place)),
    // The processes of the computer are no files of anybody.
    unmentioned: [...own.closed, ...(process.platform === 'linux' ? ['/proc'] : [])],
    open: [...own.open, ...places.filter((place) => !isClosed(place))],
  }
}

export const isThere = (hostPath: string): boolean => {
  try {
    return lstatSync(hostPath, { throwIfNoEntry: false }) !== undefined
  } catch {
    // A folder on the way is a file, or may not be looked into.
    return false
  }
}
