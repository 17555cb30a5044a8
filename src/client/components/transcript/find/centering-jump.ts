import { liveRange } from '../../../lib/find-highlights.ts'
import { rowOfTurnAround } from '../turn/turn-rows.ts'

/** Where the scroller is to go: `margin` layout pixels above a row. */
type CenteringJump = { messageId: string; margin: number }

/** The jump that brings a match to the middle of the view; none for one that is in view, or that stands in no row. */
export function centeringJump(match: Range, viewport: HTMLElement): CenteringJump | undefined {
  const box = match.getBoundingClientRect()
  const view = viewport.getBoundingClientRect()
  if ((!box.width && !box.height) || (box.top >= shownFrom(viewport) && box.bottom <= view.bottom)) return undefined
  const row = rowOfTurnAround(match.startContainer)
  const messageId = row?.dataset.messageId
  if (!row || messageId === undefined) return undefined
  const zoom = zoomOf(viewport)
  const offset = (box.top - row.getBoundingClientRect().top) / zoom
  return { messageId, margin: viewport.clientHeight / 2 - offset - box.height / zoom / 2 }
}

/** The match at which a search begins: the first in view, else the nearest below, else the last one above. */
export function firstInView(ranges: readonly StaticRange[], viewport: HTMLElement): StaticRange | undefined {
  const top = shownFrom(viewport)
  const measure = document.createRange()
  return ranges.find((range) => liveRange(range, measure).getBoundingClientRect().top >= top) ?? ranges.at(-1)
}

/** The window may be zoomed: what is measured on screen is longer then than what is scrolled by. */
const zoomOf = (viewport: HTMLElement): number =>
  viewport.offsetHeight ? viewport.getBoundingClientRect().height / viewport.offsetHeight : 1

/** Where on screen the view begins, under what lies over its upper edge. */
const shownFrom = (viewport: HTMLElement): number =>
  viewport.getBoundingClientRect().top + (Number.parseFloat(getComputedStyle(viewport).scrollPaddingTop) || 0) * zoomOf(viewport)
