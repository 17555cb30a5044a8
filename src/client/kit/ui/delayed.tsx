import { useEffect, useState, type ReactNode } from 'react'

/** Shows its children only after `ms` milliseconds, so that nothing flashes up during a short wait. */
export function Delayed({ children, ms = 300 }: { children?: ReactNode; ms?: number }) {
  const [hasWaited, setHasWaited] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setHasWaited(true), ms)
    return () => clearTimeout(timer)
  }, [ms])
  return hasWaited ? children : null
}

/** Whether `delay` milliseconds have passed since the component was mounted. True at once without a delay. */
export function useHasWaited(delay: number): boolean {
  const [hasWaited, setHasWaited] = useState(delay <= 0)
  useEffect(() => {
    if (delay <= 0) return undefined
    const timer = setTimeout(() => setHasWaited(true), delay)
    return () => clearTimeout(timer)
  }, [delay])
  return hasWaited || delay <= 0
}
