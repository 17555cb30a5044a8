import { isNewer } from '@tesselwick/shared/version-order.ts'

export type InstallDecision =
  | { type: 'install'; version: string }
  /** A newer release is on its way. */
  | { type: 'defer'; version: string }
  | { type: 'nothing-staged' }
  /** The staged build is no newer than the running one. */
  | { type: 'stale-staged'; version: string }

type Versions = { running: string; latest?: string; pending?: string; staged?: string }

/** What to do with the staged build, by what is known of the feed now. Whatever is announced is newer than nothing. */
export function resolveInstallDecision({ running, latest, pending, staged }: Versions): InstallDecision {
  const newer = [pending, latest].find((version) => version !== undefined && isNewerThanStaged(version, staged))
  if (newer !== undefined) return { type: 'defer', version: newer }
  if (staged === undefined) return { type: 'nothing-staged' }
  return { type: isNewer(staged, running) ? 'install' : 'stale-staged', version: staged }
}

export const isNewerThanStaged = (version: string, staged: string | undefined): boolean => staged === undefined || isNewer(version, staged)
