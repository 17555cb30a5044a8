import { useEffect, useState } from 'react'

/** What arrived has come in by then. */
const ENTERED_AFTER_MS = 500

/** Whether something that arrived can be drawn plainly: until then each of its words is an element, which a day of chat cannot afford. */
export function useHasEntered(isEntering: boolean): boolean {
  const [hasEntered, setEntered] = useState(false)
  useEffect(() => {
    if (!isEntering) return undefined
    const timer = setTimeout(() => setEntered(true), ENTERED_AFTER_MS)
    return () => clearTimeout(timer)
  }, [isEntering])
  return hasEntered && isEntering
}
