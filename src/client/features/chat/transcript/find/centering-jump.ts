import { liveRange } from '../../../../kit/find/find-highlights.ts'
import { rowOfTurnAround } from '../turn/turn-rows.ts'

/** Where to scroll: `margin` layout pixels above a row. */
type CenteringJump = { messageId: string; margin: number }

/** The scroll that centres a match in the view, or undefined if the match is already visible or isn't in a row. */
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

/** The match to begin a search at: the first visible one, otherwise the nearest below, otherwise the last one above. */
export function firstInView(ranges: readonly StaticRange[], viewport: HTMLElement): StaticRange | undefined {
  const top = shownFrom(viewport)
  const measure = document.createRange()
  return ranges.find((range) => liveRange(range, measure).getBoundingClientRect().top >= top) ?? ranges.at(-1)
}

/** In a zoomed window, measured lengths are larger than scroll distances. */
const zoomOf = (viewport: HTMLElement): number =>
  viewport.offsetHeight ? viewport.getBoundingClientRect().height / viewport.offsetHeight : 1

/** Where the visible part of the viewport begins on screen, below anything that covers its top. */
const shownFrom = (viewport: HTMLElement): number =>
  viewport.getBoundingClientRect().top + (Number.parseFloat(getComputedStyle(viewport).scrollPaddingTop) || 0) * zoomOf(viewport)
