import { useLayoutEffect, useRef } from 'react'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { onDemand } from '../../../../kit/tools/on-demand.ts'
import { WORKING_MARK_PIECES } from './working-mark-pieces.ts'

/** Computed when a window first shows a moving mark, which stands still until then. A window without one never needs it. */
const useMotion = onDemand(async () => (await import('./working-mark-motion.ts')).workingMarkEffects())

const LOOKS = {
  bloom: 'bg-[radial-gradient(closest-side,color-mix(in_oklab,var(--brand-ink)_28%,transparent),transparent)]',
  echo: 'border border-brand-ink',
  ring: 'border border-brand-ink',
  left: 'bg-brand-ink',
  right: 'bg-brand-ink',
}

/**
 * Shows that the agent is working, in the box of a step's mark. All marks move in step, including those that appear later. With
 * `isResting`, the mark stands still because the agent is waiting for the person.
 */
export function WorkingMark({ className, isResting = false }: { className?: string; isResting?: boolean }) {
  const box = useRef<HTMLSpanElement>(null)
  const isStill = useReducedMotion() || isResting
  const effects = useMotion(!isStill)
  useLayoutEffect(() => {
    const pieces = box.current?.children
    if (!effects || !pieces) return undefined
    const animations = WORKING_MARK_PIECES.map(({ name }, index) => {
      const effect = new KeyframeEffect(effects[name])
      effect.target = pieces[index]
      const animation = new Animation(effect, document.timeline)
      animation.startTime = 0
      return animation
    })
    return () => {
      for (const animation of animations) animation.cancel()
    }
  }, [effects])
  return (
    <span
      aria-hidden
      className={cn('pointer-events-none relative inline-block size-5 shrink-0 [contain:layout]', className)}
      data-slot="working-mark"
      ref={box}
    >
      {WORKING_MARK_PIECES.map(({ drawn, name, still }) => (
        <span
          className={cn('absolute rounded-full', LOOKS[name])}
          key={name}
          style={{ inset: 10 - drawn, height: drawn * 2, width: drawn * 2, ...still }}
        />
      ))}
    </span>
  )
}
