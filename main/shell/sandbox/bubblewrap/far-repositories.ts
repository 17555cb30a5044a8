import type { NativeReach } from '../../../base/turns/call-context.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import { watchedFor } from '../../paths/repositories.ts'
import type { HeldPlace } from '../held-places.ts'

/** Leaves out the repositories that the app watches instead, since every program pays for each mount. */
export function withoutFarRepositories(held: readonly HeldPlace[], { rules }: NativeReach, cwd: string | undefined): readonly HeldPlace[] {
  const far = watchedFor(rules, cwd === undefined ? undefined : (canonicalizeThroughMissing(cwd) ?? undefined))
  return far.size ? held.filter(({ access, path: place }) => access !== 'read' || !far.has(place)) : held
}
