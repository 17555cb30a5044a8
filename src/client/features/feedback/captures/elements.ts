import { MAX_ELEMENTS, type CapturedElement } from '../../../../shared/captures.ts'

/** Marks the surfaces that take and show captures, so that captures leave them out. */
export const CAPTURE_UI = 'data-capture-ui'

/** Smaller elements, in CSS pixels, aren't worth cropping to. */
const MIN_SIDE = 16
const LABEL_LETTERS = 80
const TEXT_LETTERS = 60

/** The bounds of each sizable element in the window, outermost first. */
export function elementsOnScreen(): CapturedElement[] {
  const elements: CapturedElement[] = []
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_ELEMENT, (element) =>
    (element as Element).hasAttribute(CAPTURE_UI) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  )
  while (elements.length < MAX_ELEMENTS && walker.nextNode()) {
    const element = walker.currentNode as Element
    if (!isSeen(element)) continue
    const { bottom, height, left, right, top, width } = element.getBoundingClientRect()
    if (width < MIN_SIDE || height < MIN_SIDE || right <= 0 || bottom <= 0 || left >= innerWidth || top >= innerHeight) continue
    const [x, y] = [Math.max(0, left), Math.max(0, top)]
    elements.push({ h: Math.min(innerHeight, bottom) - y, label: elementLabel(element), w: Math.min(innerWidth, right) - x, x, y })
  }
  return elements
}

/** Inactive tabs stay in the page, along with their text. */
const isSeen = (element: Element) => element.checkVisibility({ opacityProperty: true, visibilityProperty: true })

function elementLabel(element: Element): string {
  const name = element.getAttribute('aria-label')
  if (name) return name.slice(0, LABEL_LETTERS)
  const kind = element.getAttribute('role') ?? element.getAttribute('data-slot') ?? element.tagName.toLowerCase()
  const text = beginningOf(element)
  return text ? `${kind}: ${text}` : kind
}

/** Stops reading early, because the outermost elements hold all of the window's text. */
function beginningOf(element: Element): string {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT, ({ parentElement }) =>
    parentElement && isSeen(parentElement) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_REJECT,
  )
  let text = ''
  while (text.length <= TEXT_LETTERS && texts.nextNode()) {
    text = `${text}${texts.currentNode.nodeValue ?? ''}`.replaceAll(/\s+/g, ' ').trimStart()
  }
  return text.slice(0, TEXT_LETTERS).trimEnd()
}
