import { motion, usePresence, usePresenceData } from 'motion/react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { FOLD_TRANSITION } from '../../../../kit/tools/motion.ts'

const CLOSED = { height: 0, marginTop: -8, opacity: 0 }
const OPEN = { height: 'auto', marginTop: 0, opacity: 1 }

type CardPresenceProps = {
  children: ReactNode
  className?: string
  /** The card grows into place. Otherwise it appears at once. */
  opens: boolean
}

/** Holds a live card inside an `AnimatePresence`. If that has `custom` set to true, a card that leaves folds away. */
export function CardPresence({ children, className, opens }: CardPresenceProps) {
  const [isPresent, remove] = usePresence()
  const folds = usePresenceData() === true
  const isStill = useReducedMotion()
  const [isMoving, setMoving] = useState(opens)
  const vanishes = !isPresent && !folds
  useEffect(() => {
    if (vanishes) remove?.()
  }, [remove, vanishes])
  if (vanishes) return null
  return (
    <motion.div
      animate={OPEN}
      className={cn(className, (isMoving || !isPresent) && 'overflow-hidden')}
      exit={CLOSED}
      initial={opens ? CLOSED : false}
      onAnimationComplete={() => {
        setMoving(false)
        if (!isPresent) remove?.()
      }}
      transition={isStill ? { duration: 0 } : FOLD_TRANSITION}
    >
      {children}
    </motion.div>
  )
}

/** A card that reappears this soon was only drawn again by another part of the screen. */
const RETURN_WITHOUT_OPENING_MS = 500

/** Whether a card that appears now should grow into place. */
export function useCardOpens(isShown: boolean): boolean {
  const [opens, setOpens] = useState(true)
  const wasShown = useRef(isShown)
  useEffect(() => {
    const hasEmptied = wasShown.current && !isShown
    wasShown.current = isShown
    if (hasEmptied) setOpens(false)
    if (isShown) return undefined
    const timer = setTimeout(() => setOpens(true), RETURN_WITHOUT_OPENING_MS)
    return () => clearTimeout(timer)
  }, [isShown])
  return opens
}
