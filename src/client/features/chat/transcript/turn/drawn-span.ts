// Computes which turns of a long transcript to draw, with pure functions. Lengths are layout pixels from the top of the first turn.
import type { Turn } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'

/** Turns by their indexes, from `from` up to but not including `to`. */
export type Span = { from: number; to: number }
export type View = { top: number; bottom: number }

/** At most this many turns stay drawn, unless the view needs more. */
export const MOST_DRAWN = 36
/** How far beyond the view turns are drawn in advance. */
const AHEAD_PX = 1500
/** How many turns outside the view are drawn per frame on each side. */
const TURNS_A_FRAME = 2

/** The turns that a view shows. For a view beyond either end, the turn at that end. */
export function turnsInView(heights: readonly number[], { bottom, top }: View): Span {
  let from = 0
  let edge = 0
  while (from < heights.length - 1 && edge + heights[from] <= top) edge += heights[from++]
  let to = from
  do edge += heights[to++]
  while (to < heights.length && edge < bottom)
  return { from, to }
}

/** Chooses what to draw next: everything in view at once, turns near the view little by little, and no longer those furthest away. */
export function nextSpan(drawn: Span, heights: readonly number[], view: View): Span {
  const seen = turnsInView(heights, view)
  const near =
    heights.length <= MOST_DRAWN
      ? { from: 0, to: heights.length }
      : turnsInView(heights, { top: view.top - AHEAD_PX, bottom: view.bottom + AHEAD_PX })
  const isLeap = drawn.from > seen.to || seen.from > drawn.to
  if (isLeap) return seen
  let from = Math.min(drawn.from, seen.from, Math.max(near.from, drawn.from - TURNS_A_FRAME))
  let to = Math.max(drawn.to, seen.to, Math.min(near.to, drawn.to + TURNS_A_FRAME))
  while (to - from > MOST_DRAWN && (from < near.from || to > near.to)) {
    if (near.from - from > to - near.to) from++
    else to--
  }
  return { from, to }
}

const AROUND_WORDS_PX = 130
const LINE_PX = 24
const LETTERS_A_LINE = 70

/** Estimates the height of a turn that has never been drawn. */
export function guessedHeight({ foldedRowIds, rows }: Turn): number {
  let lines = 0
  for (const row of rows) if (!foldedRowIds.has(row.id)) lines += row.kind === 'text' ? Math.ceil(row.part.text.length / LETTERS_A_LINE) : 1
  return AROUND_WORDS_PX + lines * LINE_PX
}
