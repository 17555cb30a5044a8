import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { placeOfId } from '@tesselwick/workspace/lib/ids/id-order.ts'
import { useScrollOwner } from '../message-scroller/index.ts'
import { MOST_DRAWN, nextSpan, turnsInView, type Span } from './drawn-span.ts'
import type { PlacedTurn } from './transcript-layout.ts'
import { TurnHeights } from './turn-heights.ts'
import { hasOpenFold, heldTurns, measureTurns } from './turn-rows.ts'

/** The space of turns that aren't drawn. `id` is that of the first one. */
export type TurnGap = { id: string; height: number }

/** The last turns are always drawn, because that is where the agent works. */
const ALWAYS_AT_END = 2

/** Uses ids, because loading older turns shifts the indexes. Without `last`, the stretch reaches the end. */
type Stretch = { first: string; last?: string }
type Drawn = {
  near?: Stretch
  /** Turns with a focus, selection or open fold of the reader. They stay drawn however far the reader scrolls. */
  kept: readonly string[]
}
const NOTHING_DRAWN: Drawn = { kept: [] }

/**
 * Returns the turns to draw, with gaps in place of the others. Drawn are the turns in and near the view, the last ones, those in `wanted`,
 * and those that contain the focus, an end of the selection or an open fold. At first it draws only the turns that fill the view. A short
 * transcript is complete a few frames later.
 */
export function useDrawnTurns(turns: readonly PlacedTurn[], wanted: readonly string[]): (PlacedTurn | TurnGap)[] {
  const owner = useScrollOwner()
  const [drawn, setDrawn] = useState(NOTHING_DRAWN)
  const [known] = useState(() => new TurnHeights())

  const heights = known.of(turns)
  const tail = Math.max(0, turns.length - ALWAYS_AT_END)
  const span = spanOf(turns, drawn.near) ?? openingSpan(heights)
  // Always draw the last message: if its row appeared later, the scroller would take it for one that was just sent.
  const lastOpened = turns.findLast(({ turn }) => turn.opener)?.id ?? ''
  const singles = [...wanted, ...drawn.kept, lastOpened].flatMap((id): Span[] => {
    const from = placeOfId(turns, id)
    return turns[from]?.id === id ? [{ from, to: from + 1 }] : []
  })
  const pieces = piecesOf(turns, heights, [span, { from: tail, to: turns.length }, ...singles])

  const follow = useEffectEvent(() => {
    const isWholeAndShort = turns.length <= MOST_DRAWN && drawn.near?.first === turns.at(0)?.id && !drawn.near?.last
    if (isWholeAndShort) return
    owner.takeWaitingRows()
    const { content, viewport } = owner.elements()
    const view = content && viewport?.clientHeight && turns.length ? measureTurns(content, viewport, turns[0].id, known) : undefined
    if (!content || !view) return
    const seen = turnsInView(heights, view)
    const { from, to } = nextSpan(span, heights, view)
    const isNear = (id: string) => id >= turns[from].id && id <= turns[to - 1].id
    const held = heldTurns(content)
    const kept = pieces.flatMap((piece) => {
      const isLeft = 'turn' in piece && !isNear(piece.id) && (held.has(piece.id) || hasOpenFold(content, piece.id))
      return isLeft ? piece.id : []
    })
    const next: Drawn = { near: { first: turns[from].id, last: to < tail ? turns[to - 1].id : undefined }, kept }
    if (deepEqual(next, drawn)) return
    // Render at once, so that no frame shows a gap.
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

  return pieces
}

/** The current indexes of a stretch, or undefined if nothing is left of it. The turns that name its ends may have been removed. */
function spanOf(turns: readonly PlacedTurn[], stretch: Stretch | undefined): Span | undefined {
  if (!stretch) return undefined
  const { first, last } = stretch
  const from = placeOfId(turns, first)
  const end = last === undefined ? turns.length : placeOfId(turns, last)
  const to = end < turns.length && turns[end].id === last ? end + 1 : end
  return from < to ? { from, to } : undefined
}

function openingSpan(heights: readonly number[]): Span {
  const bottom = sum(heights, 0, heights.length)
  return turnsInView(heights, { top: bottom - innerHeight, bottom })
}

/** The turns in the spans, which may overlap, with gaps between them. */
function piecesOf(turns: readonly PlacedTurn[], heights: readonly number[], spans: readonly Span[]): (PlacedTurn | TurnGap)[] {
  const pieces: (PlacedTurn | TurnGap)[] = []
  let done = 0
  for (const { from, to } of spans.toSorted((a, b) => a.from - b.from)) {
    if (from > done) pieces.push({ id: turns[done].id, height: sum(heights, done, from) })
    pieces.push(...turns.slice(Math.max(from, done), to))
    done = Math.max(done, to)
  }
  return pieces
}

function sum(heights: readonly number[], from: number, to: number): number {
  let height = 0
  for (let place = from; place < to; place++) height += heights[place]
  return height
}
