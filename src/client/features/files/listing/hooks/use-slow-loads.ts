import { useEffect, useState } from 'react'

const SLOW_MS = 300

/** The folders that have been loading for long enough to show it. */
export function useSlowLoads(loading: ReadonlySet<string>, waitMs = SLOW_MS): ReadonlySet<string> {
  const [slow, setSlow] = useState<ReadonlySet<string>>(() => new Set())
  // A folder that is loaded again starts its wait from zero.
  const stillSlow = slow.isSubsetOf(loading) ? slow : slow.intersection(loading)
  if (stillSlow !== slow) setSlow(stillSlow)
  useEffect(() => {
    if (!loading.size) return undefined
    const timer = setTimeout(() => setSlow(new Set(loading)), waitMs)
    return () => clearTimeout(timer)
  }, [loading, waitMs])
  return stillSlow
}
