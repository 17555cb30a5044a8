import { useEffect, useState } from 'react'

const SLOW_MS = 300

/** Of the folders that are loading, those that take long enough to say so. */
export function useSlowLoads(loading: ReadonlySet<string>, waitMs = SLOW_MS): ReadonlySet<string> {
  const [slow, setSlow] = useState<ReadonlySet<string>>(() => new Set())
  // What was read and is read again has its time anew.
  const stillSlow = slow.isSubsetOf(loading) ? slow : slow.intersection(loading)
  if (stillSlow !== slow) setSlow(stillSlow)
  useEffect(() => {
    if (!loading.size) return undefined
    const timer = setTimeout(() => setSlow(new Set(loading)), waitMs)
    return () => clearTimeout(timer)
  }, [loading, waitMs])
  return stillSlow
}
