import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Stage } from '../../../features/chat/transcript/reveal/stage.ts'

/** How long to wait after the last frame for text that is still appearing. */
const AFTER_LAST_MS = 2000
/** At this speed, everything that is still waiting appears with the next picture. */
const AT_ONCE = 1e5
const AT_ONCE_MS = 100

type PlayerInput = {
  frameCount: number
  /** The time of each frame. Without it, the time between frames is constant. */
  times: readonly number[] | undefined
  /** The speed of a playback with times. */
  rate: number
  /** Frames a second, for a playback without times. */
  speed: number
  stage: Stage
}
export type Player = {
  index: number
  isPlaying: boolean
  goTo: (index: number) => void
  step: (by: -1 | 1) => void
  togglePlaying: () => void
}

export function usePlayer({ frameCount, rate, speed, stage, times }: PlayerInput): Player {
  const last = frameCount - 1
  const [index, setIndex] = useState(0)
  const [isPlaying, setPlaying] = useState(false)
  /** How much of the playback has passed, without pauses. */
  const elapsed = useRef(0)

  const tick = useEffectEvent((ms: number) => {
    if (!times) return
    elapsed.current += ms
    setIndex(frameAt(times, elapsed.current))
    if (elapsed.current > times[last] + AFTER_LAST_MS) setPlaying(false)
  })
  // A new speed continues from the current frame.
  const keepPlace = useEffectEvent(() => {
    elapsed.current = times?.[index] ?? 0
  })
  useEffect(() => keepPlace(), [times])

  const isTimed = times !== undefined
  useEffect(() => {
    if (!isTimed || !isPlaying) return undefined
    // The first tick includes time before the playback started, which must not count.
    let isFirst = true
    return stage.onTick((ms) => {
      if (!isFirst) tick(ms)
      isFirst = false
    })
  }, [isPlaying, isTimed, stage])

  useEffect(() => {
    if (!isTimed || isPlaying) return stage.setRate(isTimed ? rate : 1)
    // Shows all of a paused frame at once.
    stage.setRate(AT_ONCE)
    const timer = setTimeout(() => stage.setRate(0), AT_ONCE_MS)
    return () => clearTimeout(timer)
  }, [index, isPlaying, isTimed, rate, stage])

  const stepOn = useEffectEvent(() => {
    if (index < last) setIndex(index + 1)
    if (index >= last - 1) setPlaying(false)
  })
  useEffect(() => {
    if (isTimed || !isPlaying) return undefined
    const timer = setInterval(() => stepOn(), 1000 / speed)
    return () => clearInterval(timer)
  }, [isPlaying, isTimed, speed])

  const goTo = (to: number) => {
    const next = Math.min(Math.max(to, 0), last)
    elapsed.current = times?.[next] ?? 0
    setIndex(next)
  }
  return {
    index,
    isPlaying,
    goTo,
    step(by) {
      setPlaying(false)
      goTo(index + by)
    },
    togglePlaying() {
      if (!isPlaying && index === last) goTo(0)
      setPlaying(!isPlaying)
    },
  }
}

/** The last frame up to this time. */
export function frameAt(times: readonly number[], elapsedMs: number): number {
  return Math.max(
    0,
    times.findLastIndex((time) => time <= elapsedMs),
  )
}
