import { useEffect, useState } from 'react'

/** Whether a wait has lasted longer than `delayMs`. Once one has, the next ones read as slow at once. */
export function useSlowAfter(isPending: boolean, delayMs: number): boolean {
  const [wasSlow, setWasSlow] = useState(false)
  useEffect(() => {
    if (!isPending) return undefined
    const timer = setTimeout(() => setWasSlow(true), delayMs)
    return () => clearTimeout(timer)
  }, [delayMs, isPending])
  return isPending && wasSlow
}
