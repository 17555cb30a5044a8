import type { RefObject } from 'react'
import type { ListingEntry, ListingNav } from '../contracts.ts'

const NO_ROWS: readonly ListingEntry[] = []

/**
 * Holds what the view on screen says of its rows. When a drawing brings other rows, it scrolls by what changed above those on screen,
 * so that they stay where they are, the one whose name is edited (`edited`) above all. It also remembers how far each folder was
 * scrolled.
 */
export function createPlaceKeeper(viewport: RefObject<HTMLElement | null>, edited: () => string | null) {
  let nav: ListingNav | null = null
  let place = ''
  let offsets = new Map<string, number>()
  /** How far the folder on screen is to be scrolled once it has rows. */
  let awaited: number | null = null
  const listeners = new Set<() => void>()

  return {
    get current() {
      return nav
    },
    set current(next) {
      const before = nav
      nav = next
      if (before?.rows === next?.rows) return
      if (before && next && viewport.current && awaited === null) {
        const moved = movedBy(before, next, viewport.current, edited())
        if (moved) viewport.current.scrollTop += moved
      }
      for (const listener of listeners) listener()
    },
    get rows() {
      return nav?.rows ?? NO_ROWS
    },
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },

    /** Tells which folder is on screen, and in which view. */
    standIn(next: string, kept: Map<string, number> | undefined) {
      if (kept) offsets = kept
      if (next !== place) {
        place = next
        awaited = offsets.get(next) ?? 0
      }
      if (awaited === null || !viewport.current || !nav?.rows.length) return
      viewport.current.scrollTop = awaited
      awaited = null
    },
    onScroll({ target }: { target: EventTarget }) {
      if (target === viewport.current && viewport.current && awaited === null) offsets.set(place, viewport.current.scrollTop)
    },
  }
}

/**
 * How far most of the rows on screen were moved; nothing where they went different ways, as by another sort. At the very top, what is
 * new is to be seen.
 */
function movedBy(before: ListingNav, next: ListingNav, { clientHeight, scrollTop }: HTMLElement, edited: string | null): number {
  const { topOf } = next
  const topBefore = before.topOf
  if (!topOf || !topBefore) return 0
  const isEdited = ({ path }: ListingEntry) => path === edited
  const [from, to] = edited === null ? [-1, -1] : [before.rows.findIndex(isEdited), next.rows.findIndex(isEdited)]
  if (from >= 0 && to >= 0) return topOf(to) - topBefore(from)
  if (scrollTop <= 0) return 0

  const indexes = new Map(next.rows.map(({ path }, index) => [path, index]))
  const moves = new Map<number, number>()
  let seen = 0
  for (let index = firstFrom(before, scrollTop); index < before.rows.length && topBefore(index) < scrollTop + clientHeight; index++) {
    const now = indexes.get(before.rows[index].path)
    if (now === undefined) continue
    const moved = topOf(now) - topBefore(index)
    seen++
    moves.set(moved, (moves.get(moved) ?? 0) + 1)
  }
  const most = Array.from(moves).toSorted(([, one], [, other]) => other - one)[0]
  return most && most[1] * 2 > seen ? most[0] : 0
}

/** The first row that begins at or below an offset. */
function firstFrom({ rows, topOf }: ListingNav, offset: number): number {
  let [low, high] = [0, rows.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (topOf!(middle) < offset) low = middle + 1
    else high = middle
  }
  return low
}
