import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { useScrollOwner } from '../message-scroller/index.ts'
import { guessedHeight, MOST_DRAWN, nextSpan, spanIn, type Span } from './drawn-span.ts'
import type { PlacedTurn } from './transcript-layout.ts'
import { measureTurns, selectedTurns, turnAround } from './turn-rows.ts'

/** The room of turns that are not drawn. `id` is the first one's. */
export type TurnGap = { id: string; height: number }

/** The last turns are always drawn: what works goes on there. */
const ALWAYS_AT_END = 2
/** What is selected has to be there to be copied. Of a longer selection only the ends are. */
const MOST_SELECTED = 500

/** By ids, since older turns come above them. Without `last` they reach to the end. */
type Stretch = { first: string; last?: string }
type Drawn = { near?: Stretch; selected?: Required<Stretch>; focused?: string }

/**
 * A transcript's turns as far as they are drawn, with gaps for the others: those in and near the view, the last ones, those with the
 * keyboard or the selection, and `wanted`. It opens with the turns that fill the view, and a short one is whole a few frames later.
 */
export function useDrawnTurns(turns: readonly PlacedTurn[], wanted: readonly string[] = []): (PlacedTurn | TurnGap)[] {
  const owner = useScrollOwner()
  const [drawn, setDrawn] = useState<Drawn>({})
  /** What each turn took when it was last drawn: its gap takes just as much. */
  const [measured] = useState(() => new Map<string, number>())
  const heightsNow = () => turns.map(({ turn }) => measured.get(turn.id) ?? guessedHeight(turn))

  const heights = heightsNow()
  const tail = turns.length - ALWAYS_AT_END
  const span = spanOf(turns, drawn.near) ?? openingSpan(heights)

  const follow = useEffectEvent(() => {
    const isWholeAndShort = turns.length <= MOST_DRAWN && drawn.near?.first === turns.at(0)?.turn.id && !drawn.near?.last
    if (isWholeAndShort) return
    owner.takeWaitingRows()
    const { content, viewport } = owner.elements()
    const view = content && viewport?.clientHeight && turns.length ? measureTurns(content, viewport, turns[0].turn.id, measured) : undefined
    if (!content || !view) return
    const now = heightsNow()
    const seen = spanIn(now, view)
    const { from, to } = nextSpan(span, now, view)
    const next: Drawn = {
      near: { first: turns[from].turn.id, last: to < tail ? turns[to - 1].turn.id : undefined },
      selected: selectedTurns(content, turns[seen.from].turn.id),
      focused: content.contains(document.activeElement) ? turnAround(document.activeElement) : undefined,
    }
    if (deepEqual(next, drawn)) return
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
    document.addEventListener('selectionchange', followSoon)
    return () => {
      stop()
      document.removeEventListener('selectionchange', followSoon)
      if (frame !== undefined) cancelAnimationFrame(frame)
    }
  }, [drawn, owner, turns.length])

  const selected = spanOf(turns, drawn.selected)
  const spans = selected && selected.to - selected.from <= MOST_SELECTED ? [span, selected] : [span]
  // The scroller takes the last message for one just sent when its row appears.
  const lastOpened = turns.findLast(({ turn }) => turn.opener)?.turn.id
  const singles = new Set([...wanted, lastOpened, drawn.focused, drawn.selected?.first, drawn.selected?.last])
  const pieces: (PlacedTurn | TurnGap)[] = []
  let gap: TurnGap | undefined
  for (const [place, placed] of turns.entries()) {
    const { id } = placed.turn
    if (place >= tail || singles.has(id) || spans.some(({ from, to }) => place >= from && place < to)) {
      pieces.push(placed)
      gap = undefined
    } else if (gap) gap.height += heights[place]
    else pieces.push((gap = { id, height: heights[place] }))
  }
  return pieces
}

/** Where a stretch lies now, if any of it is left. Ids sort by time, so the turns that it is named by may be gone. */
function spanOf(turns: readonly PlacedTurn[], stretch: Stretch | undefined): Span | undefined {
  if (!stretch) return undefined
  const { first, last } = stretch
  const from = turns.findIndex(({ turn }) => turn.id >= first)
  const after = last === undefined ? -1 : turns.findIndex(({ turn }) => turn.id > last)
  const to = after < 0 ? turns.length : after
  return from >= 0 && from < to ? { from, to } : undefined
}

function openingSpan(heights: readonly number[]): Span {
  const bottom = heights.reduce((sum, height) => sum + height, 0)
  return spanIn(heights, { top: bottom - innerHeight, bottom })
}
