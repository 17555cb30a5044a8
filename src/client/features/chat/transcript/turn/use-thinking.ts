import { useState } from 'react'
import { isConcurrencyRefusal } from '@tesselwick/workspace/lib/transcript/error-outcome.ts'
import type { ProviderWait, Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { shareEqualDeep } from '../../../../kit/tools/share-equal-deep.ts'

/** The model's thinking as the reader sees it. `isOver` says that text is about to replace it. */
export type Thinking = { since: Date; thought?: string; waitsFor?: ProviderWait; isOver?: boolean }
type Seen = { isWorking: boolean; thinking?: Thinking }

/**
 * What a turn's model is thinking, from the start of the wait until the text that follows is visible. `awaitsWords` says that this text has
 * arrived but isn't drawn yet.
 */
export function useThinking(turn: Pick<Turn, 'live' | 'phase'>, awaitsWords: boolean): Thinking | undefined {
  const [seen, setSeen] = useState(() => thinkingAfter(undefined, turn, awaitsWords))
  const next = shareEqualDeep(seen, thinkingAfter(seen, turn, awaitsWords))
  if (next !== seen) setSeen(next)
  return next.thinking
}

/** Whether a provider sends nothing. A text that it left unfinished then counts as shown, although its last word is held back. */
export const isSilence = (wait: ProviderWait | undefined): boolean => wait !== undefined && !wait.error

export function thinkingAfter(seen: Seen | undefined, { live, phase }: Pick<Turn, 'live' | 'phase'>, awaitsWords: boolean): Seen {
  const isWorking = phase === 'working'
  const before = seen?.thinking
  if (awaitsWords && !(live?.kind === 'thinking' && isSilence(live.waitsFor)))
    return { isWorking, ...(before && { thinking: { ...before, isOver: true } }) }
  if (live?.kind !== 'thinking') return { isWorking }
  // Waiting for capacity is shown in a line of its own.
  if (live.waitsFor && isConcurrencyRefusal(live.waitsFor)) return { isWorking }
  // The reply is recorded once the provider answers. For the reader, that isn't a new start.
  const goesOn = before !== undefined && !before.isOver
  // A turn that is retried after an hour hasn't been thinking for an hour.
  const isTakenUp = seen !== undefined && !seen.isWorking
  const since = goesOn ? before.since : isTakenUp ? new Date() : live.since
  const { thought, waitsFor } = live
  return { isWorking, thinking: { since, ...(thought !== undefined && { thought }), ...(waitsFor && { waitsFor }) } }
}
