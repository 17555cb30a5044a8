// The turns as they stand in the page: a row that carries the turn's id, and up to the next such row what belongs to it.
import type { View } from './drawn-span.ts'

/** The row that opens the turn in which a node stands. */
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

/** The turns at the ends of the selection, or of a click from which one may be extended. Dragged out of them, it reaches `inView`. */
export function selectedTurns(content: Element, inView: string): { first: string; last: string } | undefined {
  const turnOf = (node: Node | null = null) => (content.contains(node) ? turnAround(node) : undefined)
  const selection = getSelection()
  const anchor = turnOf(selection?.anchorNode)
  if (anchor === undefined) return undefined
  const [first, last] = [anchor, turnOf(selection?.focusNode) ?? inView].toSorted()
  return { first, last }
}

/** Notes the room that each drawn turn takes with the space above it, and answers the view, counted from the turn `first`. */
export function measureTurns(content: HTMLElement, viewport: HTMLElement, first: string, heights: Map<string, number>): View | undefined {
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
    if (turn && turnBody !== undefined) heights.set(turn.id, above - turn.top)
  }
  if (origin === undefined) return undefined
  const top = viewport.getBoundingClientRect().top / zoom - origin
  return { top, bottom: top + viewport.clientHeight }
}
