import type { Release } from '../../../shared/updates.ts'

type PagePlan = {
  /** The running version, where the list holds it. */
  current?: string
  full: Release[]
  /** More than one release is new to the person: those in full are set apart from the rest. */
  fresh: boolean
  /** Newer than the running one, without the one that is ready to install. */
  newer: Release[]
  staged?: Release
  folded: Release[]
}

type Versions = {
  current?: string
  /** What the app was updated from. */
  since?: string
  /** What is downloaded and ready to install. */
  staged?: string
}

/** What the page shows of the releases, newest first, and how. */
export function planPage(releases: readonly Release[], versions: Versions): PagePlan {
  const placeOf = (version: string | undefined) => releases.findIndex((release) => release.version === version)
  // Until the list knows the running version, its newest release stands in for it.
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
