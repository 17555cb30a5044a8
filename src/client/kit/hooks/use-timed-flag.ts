import { useCallback, useEffect, useRef, useState } from 'react'

const DURATION_MS = 2000

/** A flag that stays on for two seconds after the last call of `trigger`. */
export function useTimedFlag(): { active: boolean; trigger: () => void } {
  const [active, setActive] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const trigger = useCallback(() => {
    clearTimeout(timer.current)
    setActive(true)
    timer.current = setTimeout(() => setActive(false), DURATION_MS)
  }, [])
  useEffect(() => () => clearTimeout(timer.current), [])
  return { active, trigger }
}
