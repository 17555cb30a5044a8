import { AnimatePresence, motion, type Transition } from 'motion/react'
import { useState } from 'react'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import type { RollingTextProps } from './rolling-text.tsx'

const ROLL_TRANSITION = { duration: 0.2, ease: [0.2, 0.8, 0.2, 1] } satisfies Transition

/**
 * Text that rolls in place when `rollKey` changes. A change during a roll replaces the text that is rolling in, so a burst of changes shows
 * as a single roll.
 */
export function RollingWords({ children, className, rollKey }: RollingTextProps) {
  const [roll, setRoll] = useState({ seen: rollKey, slot: rollKey, isRolling: false })
  if (roll.seen !== rollKey) setRoll(roll.isRolling ? { ...roll, seen: rollKey } : { seen: rollKey, slot: rollKey, isRolling: true })
  const isReduced = useReducedMotion()
  return (
    <span className={cn('relative block min-w-0', roll.isRolling && 'roll-window-y', className)}>
      <AnimatePresence initial={false} mode="popLayout" onExitComplete={() => setRoll((now) => ({ ...now, isRolling: false }))}>
        <motion.span
          animate={{ y: 0 }}
          className="block truncate"
          exit={{ y: '-100%' }}
          initial={{ y: '100%' }}
          key={roll.slot}
          transition={isReduced ? { duration: 0 } : ROLL_TRANSITION}
        >
          {children}
        </motion.span>
      </AnimatePresence>
    </span>
  )
}
