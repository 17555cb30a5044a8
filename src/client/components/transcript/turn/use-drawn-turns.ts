import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { useScrollOwner } from '../message-scroller/index.ts'
import { guessedHeight, MOST_DRAWN, nextSpan, spanIn, type Span } from './drawn-span.ts'
import type { PlacedTurn } from './transcript-layout.ts'
import { measureTurns, turnAround } from './turn-rows.ts'

/** The room of turns that are not drawn. `id` is the first one's. */
export type TurnGap = { id: string; height: number }

/** The last turns are always drawn: what works goes on there, and the scroller knows a message that was sent by its row. */
const ALWAYS_AT_END = 2
/** What is selected has to be there to be copied. */
const MOST_SELECTED = 500

/** By ids, since older turns come above them. Without `last` they reach to the end. */
type Drawn = { first?: string; last?: string; focused?: string }

/**
 * A transcript's turns as far as they are drawn, with gaps for the others: those in and near the view, the last ones, the one with the
 * keyboard, and `wanted`. It opens with the turns that fill the view, and a short one is whole a few frames later.
 */
export function useDrawnTurns(turns: readonly PlacedTurn[], wanted: string | undefined): (PlacedTurn | TurnGap)[] {
  const owner = useScrollOwner()
  const [drawn, setDrawn] = useState<Drawn>({})
  /** What each turn took when it was last drawn: its gap takes just as much. */
  const [measured] = useState(() => new Map<string, number>())
  const heightsNow = () => turns.map(({ turn }) => measured.get(turn.id) ?? guessedHeight(turn))
  const placeOf = (id: string | undefined) => (id === undefined ? -1 : turns.findLastIndex(({ turn }) => turn.id === id))

  const heights = heightsNow()
  const tail = turns.length - ALWAYS_AT_END
  const [first, last] = [placeOf(drawn.first), placeOf(drawn.last)]
  const span = first < 0 ? openingSpan(heights) : { from: first, to: last < 0 ? turns.length : last + 1 }

  const follow = useEffectEvent(() => {
    const isWholeAndShort = first === 0 && last < 0 && turns.length <= MOST_DRAWN
    if (isWholeAndShort) return
    owner.takeWaitingRows()
    const { content, viewport } = owner.elements()
    const view = content && viewport?.clientHeight && turns.length ? measureTurns(content, viewport, turns[0].turn.id, measured) : undefined
    if (!content || !view) return
    const now = heightsNow()
    const selection = getSelection()
    const isSelecting = selection?.isCollapsed === false && content.contains(selection.anchorNode)
    const { from, to } = nextSpan(span, now, view, isSelecting ? MOST_SELECTED : undefined)
    const next: Drawn = {
      first: turns[from].turn.id,
      last: to < tail ? turns[to - 1].turn.id : undefined,
      focused: content.contains(document.activeElement) ? turnAround(document.activeElement) : undefined,
    }
    if (next.first === drawn.first && next.last === drawn.last) return
    const seen = spanIn(now, view)
    // No frame shows a gap.
    if (seen.from < Math.min(span.from, tail) || Math.min(seen.to, tail) > span.to) flushSync(() => setDrawn(next))
    else setDrawn(next)
  })
  useEffect(() => {
    let frame: number | undefined
    const followSoon = () => {
      frame ??= requestAnimationFrame(() => {
        frame = undefined
        follow()
      })
    }
    followSoon()
    const stop = owner.onViewChanged(followSoon)
    return () => {
      stop()
      if (frame !== undefined) cancelAnimationFrame(frame)
    }
  }, [drawn, owner, turns.length])

  const pieces: (PlacedTurn | TurnGap)[] = []
  let gap: TurnGap | undefined
  for (const [place, placed] of turns.entries()) {
    const { id } = placed.turn
    if ((place >= span.from && place < span.to) || place >= tail || id === wanted || id === drawn.focused) {
      pieces.push(placed)
      gap = undefined
    } else if (gap) gap.height += heights[place]
    else pieces.push((gap = { id, height: heights[place] }))
  }
  return pieces
}

function openingSpan(heights: readonly number[]): Span {
  const bottom = heights.reduce((sum, height) => sum + height, 0)
  return spanIn(heights, { top: bottom - innerHeight, bottom })
}
