/** What tells one development instance of the app from others that run beside it. */
export type InstanceFacts = {
  /** What somebody started it for, in their words. */
  drivePurpose?: string
  /** The checkout that it runs from. */
  worktree?: string
  /** A user-data folder other than the usual one. */
  userData?: string
  /** Where its windows accept a debugger. */
  debugPort?: number
}

/** The port that tells nothing, since every instance takes it that is given no other. */
export const USUAL_DEBUG_PORT = 9222

export function instanceLabel({ debugPort, drivePurpose, userData, worktree }: InstanceFacts): string {
  if (drivePurpose) return drivePurpose
  const place = [worktree, userData].filter(Boolean).join('/')
  const port = debugPort === undefined || debugPort === USUAL_DEBUG_PORT ? '' : String(debugPort)
  return [place, port].filter(Boolean).join(' ')
}
