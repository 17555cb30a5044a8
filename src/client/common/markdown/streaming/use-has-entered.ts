import { useEffect, useState } from 'react'

/** How long the animation of new text takes. */
const ENTERED_AFTER_MS = 500

/**
 * Whether the animation of new text is over, so that it can be rendered normally. Until then each word is an element, which would be too
 * much for a long chat.
 */
export function useHasEntered(isEntering: boolean): boolean {
  const [hasEntered, setEntered] = useState(false)
  useEffect(() => {
    if (!isEntering) return undefined
    const timer = setTimeout(() => setEntered(true), ENTERED_AFTER_MS)
    return () => clearTimeout(timer)
  }, [isEntering])
  return hasEntered && isEntering
}
