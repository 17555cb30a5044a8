import { useState } from 'react'
import { isConcurrencyRefusal } from '@tesselwick/workspace/lib/transcript/error-outcome.ts'
import type { ProviderWait, Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { shareEqualDeep } from '../../../lib/share-equal-deep.ts'

/** Thinking as the reader sees it. `isOver`: words are about to take its place. */
export type Thinking = { since: Date; thought?: string; waitsFor?: ProviderWait; isOver?: boolean }
type Seen = { isWorking: boolean; thinking?: Thinking }

/**
 * What a turn's model thinks, from when the turn began to wait for it until the words that follow are out. `awaitsWords`: they have
 * arrived, and none of them is drawn yet.
 */
export function useThinking(turn: Pick<Turn, 'live' | 'phase'>, awaitsWords: boolean): Thinking | undefined {
  const [seen, setSeen] = useState(() => thinkingAfter(undefined, turn, awaitsWords))
  const next = shareEqualDeep(seen, thinkingAfter(seen, turn, awaitsWords))
  if (next !== seen) setSeen(next)
  return next.thinking
}

export function thinkingAfter(seen: Seen | undefined, { live, phase }: Pick<Turn, 'live' | 'phase'>, awaitsWords: boolean): Seen {
  const isWorking = phase === 'working'
  const before = seen?.thinking
  if (awaitsWords) return { isWorking, ...(before && { thinking: { ...before, isOver: true } }) }
  if (live?.kind !== 'thinking') return { isWorking }
  // A wait for room has a line of its own.
  if (live.waitsFor && isConcurrencyRefusal(live.waitsFor)) return { isWorking }
  // The reply is put on record once the provider answers, which is no new beginning to whoever waits for it.
  const goesOn = before !== undefined && !before.isOver
  // A turn that is tried again after an hour has not thought for an hour.
  const isTakenUp = seen !== undefined && !seen.isWorking
  const since = goesOn ? before.since : isTakenUp ? new Date() : live.since
  const { thought, waitsFor } = live
  return { isWorking, thinking: { since, ...(thought !== undefined && { thought }), ...(waitsFor && { waitsFor }) } }
}
