import { useEffect, useState, type ReactNode } from 'react'

/** Draws its children only once a wait has lasted `ms`: what ends sooner shows nothing instead of flashing up. */
export function Delayed({ children, ms = 300 }: { children?: ReactNode; ms?: number }) {
  const [hasWaited, setHasWaited] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setHasWaited(true), ms)
    return () => clearTimeout(timer)
  }, [ms])
  return hasWaited ? children : null
}

/** Whether `delay` milliseconds have passed since the caller was first drawn; at once true without a delay. */
export function useHasWaited(delay: number): boolean {
  const [hasWaited, setHasWaited] = useState(delay <= 0)
  useEffect(() => {
    if (delay <= 0) return undefined
    const timer = setTimeout(() => setHasWaited(true), delay)
    return () => clearTimeout(timer)
  }, [delay])
  return hasWaited || delay <= 0
}
