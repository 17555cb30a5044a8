// Finds turns in the page. A turn is a row that carries the turn's id, plus everything up to the next such row.
import type { View } from './drawn-span.ts'
import type { TurnHeights } from './turn-heights.ts'

/** The first row of the turn that contains a node. */
export function rowOfTurnAround(node: Node | null): HTMLElement | undefined {
  const element = node instanceof Element ? node : node?.parentElement
  let row = element?.closest<HTMLElement>('[data-message-scroller-item]')
  while (row && !row.dataset.messageId) row = row.previousElementSibling as HTMLElement | null
  return row ?? undefined
}

export const turnAround = (node: Node | null): string | undefined => rowOfTurnAround(node)?.dataset.messageId

const openingRows = (within: Element) => Array.from(within.querySelectorAll<HTMLElement>('[data-message-scroller-item][data-message-id]'))

export const drawnTurnIds = (content: Element): Set<string | undefined> => new Set(openingRows(content).map(turnAround))

export function firstTurnInView(viewport: Element): string | undefined {
  const { top } = viewport.getBoundingClientRect()
  return openingRows(viewport).findLast((row, place) => !place || row.getBoundingClientRect().top <= top)?.dataset.messageId
}

/** The turns that contain the focus or an end of the selection. A click also counts, because a selection may be extended from it. */
export function heldTurns(content: Element): Set<string | undefined> {
  const { anchorNode = null, focusNode = null } = getSelection() ?? {}
  return new Set([document.activeElement, anchorNode, focusNode].map((node) => (content.contains(node) ? turnAround(node) : undefined)))
}

/** Whether the reader has opened something in a drawn turn. */
export function hasOpenFold(content: Element, id: string): boolean {
  const row = content.querySelector(`:scope > [data-message-id="${CSS.escape(id)}"]`)
  const body = row?.hasAttribute('data-turn-body') ? row : row?.nextElementSibling
  return Boolean(body?.querySelector('[aria-expanded=true]'))
}

/** Records the height of each drawn turn, including the space above it. Returns the view, measured from the top of the turn `first`. */
export function measureTurns(content: HTMLElement, viewport: HTMLElement, first: string, heights: TurnHeights): View | undefined {
  const zoom = viewport.currentCSSZoom
  const { paddingTop, rowGap } = getComputedStyle(content)
  let above = content.getBoundingClientRect().top / zoom + Number.parseFloat(paddingTop) - (Number.parseFloat(rowGap) || 0)
  let origin: number | undefined
  let turn: { id: string; top: number } | undefined
  for (const row of content.children as HTMLCollectionOf<HTMLElement>) {
    const { messageId, turnBody, turnGap } = row.dataset
    if ((messageId ?? turnGap) === first) origin = above
    if (messageId !== undefined) turn = { id: messageId, top: above }
    above = row.getBoundingClientRect().bottom / zoom
    if (turn && turnBody !== undefined) heights.note(turn.id, above - turn.top)
  }
  if (origin === undefined) return undefined
  const top = viewport.getBoundingClientRect().top / zoom - origin
  return { top, bottom: top + viewport.clientHeight }
}
