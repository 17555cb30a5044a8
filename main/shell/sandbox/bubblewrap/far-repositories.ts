import type { NativeReach } from '../../../base/turns/call-context.ts'
import { watchedFor } from '../../paths/repositories.ts'
import type { HeldPlace } from '../held-places.ts'

/** Leaves out the repositories that the app watches instead, since every program pays for each mount. */
export function withoutFarRepositories(
  held: readonly HeldPlace[],
  { rules }: NativeReach,
  worksIn: readonly string[],
): readonly HeldPlace[] {
  const far = watchedFor(rules, worksIn)
  return far.size ? held.filter(({ access, path: place }) => access !== 'read' || !far.has(place)) : held
}
