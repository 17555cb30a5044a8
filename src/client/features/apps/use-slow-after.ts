import { useEffect, useState } from 'react'

/** Whether a wait has lasted longer than `delayMs`. After one slow wait, later ones count as slow at once. */
export function useSlowAfter(isPending: boolean, delayMs: number): boolean {
  const [wasSlow, setWasSlow] = useState(false)
  useEffect(() => {
    if (!isPending) return undefined
    const timer = setTimeout(() => setWasSlow(true), delayMs)
    return () => clearTimeout(timer)
  }, [delayMs, isPending])
  return isPending && wasSlow
}
