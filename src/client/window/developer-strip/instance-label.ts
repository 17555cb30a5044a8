/** What distinguishes a development instance of the app from others that run at the same time. */
export type InstanceFacts = {
  /** Why somebody started it, in their words. */
  drivePurpose?: string
  /** The git worktree that it runs from. */
  worktree?: string
  /** The user-data folder, if it isn't the usual one. */
  userData?: string
  debugPort?: number
}

/** Every instance uses this port unless it is given another, so it tells nothing. */
export const USUAL_DEBUG_PORT = 9222

export function instanceLabel({ debugPort, drivePurpose, userData, worktree }: InstanceFacts): string {
  if (drivePurpose) return drivePurpose
  const place = [worktree, userData].filter(Boolean).join('/')
  const port = debugPort === undefined || debugPort === USUAL_DEBUG_PORT ? '' : String(debugPort)
  return [place, port].filter(Boolean).join(' ')
}
