import type { Release } from '../../../../shared/updates.ts'

type PagePlan = {
  /** The running version, if the list contains it. */
  current?: string
  full: Release[]
  /** Set if more than one release is new to the person. Releases shown in full are then set apart from the rest. */
  fresh: boolean
  /** Releases newer than the running one, except for the one that is ready to install. */
  newer: Release[]
  staged?: Release
  folded: Release[]
}

type Versions = {
  current?: string
  /** The version that the app was updated from. */
  since?: string
  /** The version that is ready to install. */
  staged?: string
}

/** Decides which releases the page shows, newest first, and how. */
export function planPage(releases: readonly Release[], versions: Versions): PagePlan {
  const placeOf = (version: string | undefined) => releases.findIndex((release) => release.version === version)
  // If the list doesn't contain the running version yet, use the newest release.
  const running = Math.max(0, placeOf(versions.current))
  const left = placeOf(versions.since)
  const fresh = left > running + 1
  const end = fresh ? left : running + 1
  return {
    ...(releases[running]?.version === versions.current && { current: versions.current }),
    full: releases.slice(running, end),
    fresh,
    newer: releases.slice(0, running).filter(({ version }) => version !== versions.staged),
    staged: releases.find(({ version }) => version === versions.staged),
    folded: releases.slice(end),
  }
}
