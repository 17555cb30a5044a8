import { useEffect, useRef } from 'react'
import type { LoadStage } from '../../../shared/browser/targets.ts'

/** For each stage, how far the line moves at first and how far it then creeps on, as fractions of its width. */
const STAGES = {
  waiting: { to: 0.2, creepTo: 0.45, creepMs: 12_000 },
  committed: { to: 0.6, creepTo: 0.8, creepMs: 10_000 },
  ready: { to: 0.85, creepTo: 0.95, creepMs: 8000 },
} as const
const MOVE_MS = 300
const FINISH_MS = 200
const GONE_MS = 350
const EMPTY = 'scaleX(0)'
const FULL = 'scaleX(1)'

/** The animation that takes the line from `from` to the next stage, or fades it out. */
function moveOf(stage: LoadStage, from: string): [Keyframe[], KeyframeAnimationOptions] {
  if (stage === 'idle')
    return [
      [
        { opacity: 1, transform: from },
        { opacity: 1, transform: FULL, offset: FINISH_MS / GONE_MS },
        { opacity: 0, transform: FULL },
      ],
      { duration: GONE_MS, easing: 'ease-out' },
    ]
  const { creepMs, creepTo, to } = STAGES[stage]
  const duration = MOVE_MS + creepMs
  return [
    [
      { opacity: 1, transform: from, easing: 'ease-out' },
      { opacity: 1, transform: `scaleX(${to})`, offset: MOVE_MS / duration, easing: 'cubic-bezier(0.2, 0.6, 0.4, 1)' },
      { opacity: 1, transform: `scaleX(${creepTo})` },
    ],
    { duration, fill: 'forwards' },
  ]
}

/** Shows the progress of a page's load along the bottom of the surrounding positioned element. */
export function LoadProgress({ stage }: { stage: LoadStage }) {
  const line = useRef<HTMLDivElement>(null)
  /** Where the line was left. Undefined while no load is shown. */
  const left = useRef<string>(undefined)
  useEffect(() => {
    const { current: element } = line
    if (!element || (stage === 'idle' && left.current === undefined)) return undefined
    const running = element.animate(...moveOf(stage, left.current ?? EMPTY))
    left.current = stage === 'idle' ? undefined : (left.current ?? EMPTY)
    return () => {
      if (stage !== 'idle') {
        const { transform } = getComputedStyle(element)
        left.current = transform === 'none' ? EMPTY : transform
      }
      running.cancel()
    }
  }, [stage])
  return (
    <div aria-hidden className="pointer-events-none absolute inset-0 overflow-hidden rounded-[inherit]">
      <div className="absolute inset-x-0 bottom-0 h-0.5 origin-left bg-brand opacity-0" ref={line} />
    </div>
  )
}
