import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../contracts.ts'
import { canonicalPathInChat, hostPathIn } from '../paths/layout.ts'
import { appDataBounds } from '../paths/layout-rules.ts'
import { pathRefusal } from '../paths/refusals.ts'
import { shellPath } from '../paths/spelling.ts'
import { heldPlaces } from '../sandbox/held-places.ts'

// Checks paths that the agent gives to commands which read the disk directly.

/** Why the agent may not read a path; undefined if it may. Judges the path both as written and with links followed. */
export function operandRefusal(layout: Layout, shellPathGiven: string, { follow = false } = {}): string | undefined {
  const asNamed = pathRefusal(layout, shellPathGiven, 'read')
  if (asNamed !== undefined) return asNamed
  const hostPath = hostPathIn(layout, shellPathGiven)
  const real = canonicalPathInChat(layout, hostPath, { follow })
  if (real === null) return `${JSON.stringify(shellPathGiven)} can't be followed to where it leads. Use the path it stands for.`
  return real === hostPath ? undefined : pathRefusal(layout, shellPath(real), 'read')
}

/** What a walk has to skip if no sandbox restricts it. The innermost of these folders around a path decides. */
export type WalkBounds = {
  closed: string[]
  /** These are skipped without a message. The app's own data is in the way of every walk through the home folder. */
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
    // The computer's processes are no real files.
    unmentioned: [...own.closed, ...(process.platform === 'linux' ? ['/proc'] : [])],
    open: [...own.open, ...places.filter((place) => !isClosed(place))],
  }
}
