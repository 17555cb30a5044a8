import type { RefObject } from 'react'
import type { ListingEntry, ListingNav } from '../contracts.ts'

const NO_ROWS: readonly ListingEntry[] = []

/**
 * Keeps the visible rows in place. It holds what the current view says about its rows and, when a render brings other rows, scrolls by the
 * amount that changed above the visible ones. A row being renamed matters most. It also remembers the scroll position of each folder, and
 * the neighbours of the selected row in case that is removed.
 */
export function createPlaceKeeper(
  viewport: RefObject<HTMLElement | null>,
  { edited, lead }: { edited: () => string | null; lead: () => string | null },
) {
  let nav: ListingNav | null = null
  let place = ''
  let offsets = new Map<string, number>()
  /** The scroll position to restore once the folder has rows. */
  let awaited: number | null = null
  let gone: GoneRow | null = null
  const room = createRoom()
  const listeners = new Set<() => void>()

  /** Another width puts the tiles elsewhere. The selected one stays where it is in the window, or else the first visible one. */
  function keepAcrossLayouts({ topOf: topBefore, ...before }: ListingNav, { reveal, rows, topOf }: ListingNav) {
    const element = viewport.current
    const last = rows.length - 1
    if (!element || !topOf || !topBefore || last < 0 || topOf(last) === topBefore(last)) return
    // By now, the browser may have moved a list that became shorter.
    const scrollTop = offsets.get(place) ?? element.scrollTop
    const selected = rows.findIndex(({ path }) => path === lead())
    const isSeen = selected >= 0 && topBefore(selected) >= scrollTop - 1 && topBefore(selected) < scrollTop + element.clientHeight
    const kept = isSeen ? selected : Math.min(last, firstFrom({ ...before, topOf: topBefore }, scrollTop))
    if (!isSeen && scrollTop <= 0) return
    element.scrollTop = scrollTop + topOf(kept) - topBefore(kept)
    if (isSeen) reveal(rows[kept].path)
    element.dispatchEvent(new Event('scroll'))
  }

  return {
    get current() {
      return nav
    },
    set current(next) {
      const before = nav
      nav = next
      if (before?.rows === next?.rows) {
        if (before && next && awaited === null && edited() === null) keepAcrossLayouts(before, next)
        return
      }
      if (before && next && viewport.current && awaited === null) {
        gone = goneRow(before.rows, next.rows, lead()) ?? gone
        const moved = movedBy(before, next, viewport.current, { edited: edited(), lead: lead() })
        if (moved) {
          if (edited() === null) viewport.current.scrollTop += moved
          else room.scrollBy(viewport.current, moved)
          // The browser would only fire this event in the next frame, and the frame before it would lack rows.
          viewport.current.dispatchEvent(new Event('scroll'))
        }
      }
      for (const listener of listeners) listener()
    },
    get rows() {
      return nav?.rows ?? NO_ROWS
    },
    /** The former neighbours of a row that is gone. */
    besideGone: (path: string | null) => (gone && gone.path === path ? gone : null),
    subscribe: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },

    /** Must be told which folder is shown in which view, and whether all of its rows are there. */
    standIn(next: string, kept: Map<string, number> | undefined, { isWhole }: { isWhole: boolean }) {
      if (kept) offsets = kept
      if (next !== place) {
        place = next
        gone = null
        room.end()
        awaited = offsets.get(next) ?? 0
      }
      if (edited() === null) room.close()
      // Otherwise the browser's own scroll anchoring would adjust the position a second time.
      if (viewport.current) viewport.current.style.overflowAnchor = 'none'
      if (awaited === null || !viewport.current || !nav?.rows.length || (awaited > 0 && !isWhole)) return
      viewport.current.scrollTop = awaited
      awaited = null
    },
    onScroll: ({ target }: { target: EventTarget }) => {
      if (target !== viewport.current || !viewport.current || awaited !== null) return
      offsets.set(place, viewport.current.scrollTop)
      if (edited() === null) room.shrink(viewport.current)
    },
  }
}

/**
 * How far the visible rows have moved: the row being renamed, the selected one, or most of them. 0 if they moved by different amounts, as
 * after a change of the sort order. Also 0 at the very top, where new rows should be visible.
 */
function movedBy(
  before: ListingNav,
  next: ListingNav,
  { clientHeight, scrollTop }: HTMLElement,
  { edited, lead }: { edited: string | null; lead: string | null },
): number {
  const { topOf } = next
  const topBefore = before.topOf
  if (!topOf || !topBefore) return 0
  const isEdited = ({ path }: ListingEntry) => path === edited
  const [from, to] = edited === null ? [-1, -1] : [before.rows.findIndex(isEdited), next.rows.findIndex(isEdited)]
  if (from >= 0 && to >= 0) return topOf(to) - topBefore(from)
  if (scrollTop <= 0) return 0

  const seen = new Map<string, number>()
  const tops = new Set<number>()
  for (let index = firstFrom(before, scrollTop); index < before.rows.length && topBefore(index) < scrollTop + clientHeight; index++) {
    seen.set(before.rows[index].path, topBefore(index))
    tops.add(topBefore(index))
  }
  const [first, second = first] = tops
  const moves = new Map<string, number>()
  for (let index = 0; index < next.rows.length && moves.size < seen.size; index++) {
    const { path } = next.rows[index]
    const top = seen.get(path)
    if (top !== undefined) moves.set(path, topOf(index) - top)
  }
  const all = Array.from(moves.values())
  // When a tile is inserted, the last tile of each line moves to the next. Each insertion moves only a few tiles, but in the end all of
  // them have moved.
  const held = moves.get(lead ?? '')
  if (held !== undefined && isMost(all, (moved) => Math.abs(moved - held) <= second - first)) return held
  return all.find((one) => isMost(all, (moved) => moved === one)) ?? 0
}

const isMost = (moves: readonly number[], isOne: (moved: number) => boolean) => moves.filter(isOne).length * 2 > moves.length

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

type GoneRow = { path: string; above: ListingEntry | undefined; below: ListingEntry | undefined }

function goneRow(before: readonly ListingEntry[], next: readonly ListingEntry[], path: string | null): GoneRow | null {
  if (path === null || next.some((row) => row.path === path)) return null
  const at = before.findIndex((row) => row.path === path)
  if (at < 0) return null
  const here = new Set(next.map((row) => row.path))
  const isHere = (row: ListingEntry) => here.has(row.path)
  return { path, above: before.slice(0, at).findLast(isHere), below: before.slice(at + 1).find(isHere) }
}

/**
 * Adds space at both ends, so that the row being renamed stays in place even in a short folder. The space left at the bottom disappears as
 * the person scrolls up.
 */
function createRoom() {
  let above: HTMLElement | null = null
  let below: HTMLElement | null = null
  const end = ({ clientHeight, scrollTop }: HTMLElement) => scrollTop + clientHeight - 1
  const close = () => {
    if (above) above.style.paddingTop = ''
    above = null
  }
  return {
    scrollBy(viewport: HTMLElement, moved: number) {
      const offset = viewport.scrollTop - (Number.parseFloat(viewport.style.paddingTop) || 0) + moved
      above = viewport
      viewport.style.paddingTop = offset < 0 ? `${-offset}px` : ''
      if (offset + viewport.clientHeight > viewport.scrollHeight) {
        if (below?.parentElement !== viewport) {
          below = document.createElement('div')
          below.ariaHidden = 'true'
          below.className = 'pointer-events-none absolute size-px'
          viewport.style.position = 'relative'
          viewport.append(below)
        }
        below.style.top = `${offset + viewport.clientHeight - 1}px`
      }
      viewport.scrollTop = Math.max(0, offset)
    },
    shrink(viewport: HTMLElement) {
      if (below && end(viewport) < Number.parseFloat(below.style.top)) below.style.top = `${end(viewport)}px`
    },
    /** Called when renaming ends. */
    close,
    end() {
      close()
      below?.remove()
      below = null
    },
  }
}
