import { useEffect, useState } from 'react'
import { FOLD_MS } from '../../../../kit/tools/motion.ts'

/** Whether a row has just ended. Its second line then folds away with an animation. */
export function useWasLive(isLive: boolean): boolean {
  const [wasLive, setWasLive] = useState(isLive)
  if (isLive && !wasLive) setWasLive(true)
  useEffect(() => {
    if (isLive || !wasLive) return undefined
    const timer = setTimeout(() => setWasLive(false), FOLD_MS)
    return () => clearTimeout(timer)
  }, [isLive, wasLive])
  return wasLive && !isLive
}
