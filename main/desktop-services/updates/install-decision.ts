import { isNewer } from '@tesselwick/shared/version-order.ts'

export type InstallDecision =
  | { type: 'install'; version: string }
  /** A newer release is being downloaded. */
  | { type: 'defer'; version: string }
  | { type: 'nothing-staged' }
  /** The downloaded build isn't newer than the running one. */
  | { type: 'stale-staged'; version: string }

type Versions = { running: string; latest?: string; pending?: string; staged?: string }

/**
 * Decides what to do with the downloaded build, given what the feed says now. Without a downloaded build, any announced version counts as
 * newer.
 */
export function resolveInstallDecision({ running, latest, pending, staged }: Versions): InstallDecision {
  const newer = [pending, latest].find((version) => version !== undefined && isNewerThanStaged(version, staged))
  if (newer !== undefined) return { type: 'defer', version: newer }
  if (staged === undefined) return { type: 'nothing-staged' }
  return { type: isNewer(staged, running) ? 'install' : 'stale-staged', version: staged }
}

export const isNewerThanStaged = (version: string, staged: string | undefined): boolean => staged === undefined || isNewer(version, staged)
