/*
 * Works out on each render how many rows of a turn may be drawn. It moves the settling state on,
 * passes the turn's texts to the stage as reveal targets, and subscribes to the stage so that the
 * answer is worked out again as texts appear or a hold changes.
 */
import { useCallback, useState, useSyncExternalStore } from 'react'
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { useReducedMotion } from '../../../../kit/hooks/use-reduced-motion.ts'
import { FOLD_MS } from '../../../../kit/tools/motion.ts'
import { useStage } from '../reveal/stage.ts'
import { countedTexts, heldFrom, settle, settledText, settlingOf } from './held-rows.ts'

/** The index of the first row of a turn that may not be drawn yet, or `Infinity`. */
export function useHeldFrom(turn: Turn, isFolded: boolean): number {
  const stage = useStage()
  const isReduced = useReducedMotion()
  const key = `settle:${turn.id}`
  const [settling, setSettling] = useState(() => settlingOf(turn))
  // Texts that arrive while the turn is on screen are revealed from their beginning.
  const [first] = useState<ReadonlySet<string>>(() => new Set(turn.rows.map(({ id }) => id)))
  // With reduced motion the fold takes no time, so no row is held for it.
  const next = settle(settling, turn, stage.now(), isReduced ? 0 : FOLD_MS)
  if (next) {
    const { holdMs, ...record } = next
    if (holdMs > 0) stage.hold(key, holdMs)
    // Setting state during render makes React render again at once. That ends after one pass,
    // because the record then matches the turn and `settle` returns undefined.
    setSettling(record)
  }

  const texts = countedTexts(turn, isFolded)
  for (const { part } of texts) {
    const { state, text } = settledText(part, turn)
    stage.setTarget(part.metadata.id, text, state === 'streaming', !first.has(part.metadata.id))
  }
  // A string compares by value, so the subscription is renewed only when the ids change, not on
  // every render.
  const watched = [key, ...texts.map(({ part }) => part.metadata.id)].join('\n')
  const subscribe = useCallback(
    (listener: () => void) => {
      const ends = watched.split('\n').map((id) => stage.subscribeReveal(id, listener))
      return () => ends.forEach((end) => end())
    },
    [stage, watched],
  )
  const after = next?.after ?? settling.after
  return useSyncExternalStore(subscribe, () => heldFrom(texts, stage.isHeld(key) && !isFolded && after >= 0 ? after + 1 : Infinity, stage))
}
