/** Where the scroller is to go: `margin` layout pixels above a row. */
export type CenteringJump = { messageId: string; margin: number }

/** The jump that brings a match to the middle of the view; none for one that is in view, or that stands in no row. */
export function centeringJump(match: Range, viewport: HTMLElement): CenteringJump | undefined {
  const box = match.getBoundingClientRect()
  const view = viewport.getBoundingClientRect()
  if ((!box.width && !box.height) || (box.top >= view.top && box.bottom <= view.bottom)) return undefined
  const { startContainer } = match
  const element = startContainer instanceof Element ? startContainer : startContainer.parentElement
  let row = element?.closest<HTMLElement>('[data-message-scroller-item]')
  while (row && !row.dataset.messageId) row = row.previousElementSibling as HTMLElement | null
  const messageId = row?.dataset.messageId
  if (!row || messageId === undefined) return undefined
  // The window may be zoomed: what is measured on screen is longer than what is scrolled by.
  const zoom = viewport.offsetHeight ? view.height / viewport.offsetHeight : 1
  const offset = (box.top - row.getBoundingClientRect().top) / zoom
  return { messageId, margin: viewport.clientHeight / 2 - offset - box.height / zoom / 2 }
}

/** The match at which a search begins: the first in view, else the nearest below, else the last one above. */
export function firstInView(ranges: readonly Range[], viewport: Element): Range | undefined {
  const { top } = viewport.getBoundingClientRect()
  return ranges.find((range) => range.getBoundingClientRect().bottom > top) ?? ranges.at(-1)
}
