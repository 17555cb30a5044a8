import { scrollingAncestorOf } from '../../../../kit/hooks/use-near-viewport.ts'
import { scaleOf } from '../../../../kit/tools/scale-of.ts'

const FADE_IN_MS = 150
/** The minimum distance of floating elements from the edges of the visible part. */
const EDGE_PAD = 8
const SELECTION_GAP = 8
const MENU_GAP = 6
const MENU_LIST_CAP = 376

type Box = Pick<DOMRect, 'top' | 'bottom' | 'left'>
type Bounds = Box & { right: number }

/** The visible part of a document, without a margin. */
function boundsOf(root: HTMLElement): Bounds {
  const box = (scrollingAncestorOf(root) ?? document.documentElement).getBoundingClientRect()
  return {
    top: Math.max(0, box.top) + EDGE_PAD,
    bottom: Math.min(window.innerHeight, box.bottom) - EDGE_PAD,
    left: Math.max(0, box.left) + EDGE_PAD,
    right: Math.min(window.innerWidth, box.right) - EDGE_PAD,
  }
}

/** Moves an absolutely positioned element by a distance on screen. */
function moveBy(element: HTMLElement, { x = 0, y = 0, scale }: { x?: number; y?: number; scale: number }) {
  if (Math.abs(x) >= 0.5) element.style.left = `${(Number.parseFloat(element.style.left) || 0) + x / scale}px`
  if (Math.abs(y) >= 0.5) element.style.top = `${(Number.parseFloat(element.style.top) || 0) + y / scale}px`
}

/** How far a range must move to fit within bounds. If it is too long, its start stays visible. */
const intoBounds = (from: number, to: number, [start, end]: [number, number]): number => Math.max(start - from, Math.min(0, end - to))

function setPixels(element: HTMLElement, name: 'maxWidth' | 'maxHeight', length: number) {
  const value = `${Math.max(0, Math.floor(length))}px`
  if (element.style[name] !== value) element.style[name] = value
}

/** Positions a floating element now, and again whenever the visible part or the element's size changes. */
function whilePlaced(root: HTMLElement, selector: string, place: (element: HTMLElement) => void): () => void {
  const element = root.querySelector<HTMLElement>(`:scope > ${selector}`)
  if (!element) return () => {}
  const scroller = scrollingAncestorOf(root)
  const again = () => place(element)
  const observer = new ResizeObserver(again)
  for (const sized of [element, root, scroller]) if (sized) observer.observe(sized)
  scroller?.addEventListener('scroll', again, { passive: true })
  again()
  return () => {
    observer.disconnect()
    scroller?.removeEventListener('scroll', again)
  }
}

/** Keeps the toolbar above a selection, or below it if there isn't enough space above. It leaves the view together with the selection. */
export const fitSelectionToolbar = (root: HTMLElement, selection: () => Box | undefined): (() => void) =>
  whilePlaced(root, '.md-selection-toolbar', (toolbar) => {
    const scale = scaleOf(root)
    const bounds = boundsOf(root)
    setPixels(toolbar, 'maxWidth', (bounds.right - bounds.left) / scale)
    const selected = selection()
    const { height, left, right, top, width } = toolbar.getBoundingClientRect()
    if (!width || !selected) return
    toolbar.style.visibility = selected.bottom < bounds.top || selected.top > bounds.bottom ? 'hidden' : ''
    const x = selected.left - left
    const over = selected.top - SELECTION_GAP - height
    // If the selection fills the view, the toolbar covers its beginning.
    const under = Math.min(selected.bottom + SELECTION_GAP, bounds.bottom - height)
    const y = (over >= bounds.top ? Math.min(over, bounds.bottom - height) : Math.max(under, bounds.top)) - top
    moveBy(toolbar, { x: x + intoBounds(left + x, right + x, [bounds.left, bounds.right]), y, scale })
  })

/** Keeps the slash menu below its line, or above if it fits better there. If it doesn't fit, it scrolls. */
export const fitSlashMenu = (root: HTMLElement, caretLine: () => Box): (() => void) =>
  whilePlaced(root, '.md-slash-menu', (menu) => {
    const list = menu.querySelector<HTMLElement>('.md-slash-list')
    if (!list || !menu.offsetHeight) return
    const scale = scaleOf(root)
    const bounds = boundsOf(root)
    const line = caretLine()
    const chrome = menu.offsetHeight - list.offsetHeight
    const whole = (chrome + Math.min(list.scrollHeight, MENU_LIST_CAP)) * scale
    const below = bounds.bottom - (line.bottom + MENU_GAP)
    const above = line.top - MENU_GAP - bounds.top
    const isBelow = whole <= below || (whole > above && below >= above)
    const height = Math.max(0, Math.min(whole, isBelow ? below : above))
    setPixels(list, 'maxHeight', height / scale - chrome)

    const box = menu.getBoundingClientRect()
    const x = line.left - box.left
    const y = isBelow ? line.bottom + MENU_GAP - box.top : line.top - MENU_GAP - box.bottom
    moveBy(menu, { x: x + intoBounds(box.left + x, box.right + x, [bounds.left, bounds.right]), y, scale })
  })

/** Makes the block handle fade in at each new place. */
export function fadeOnLanding(root: HTMLElement): () => void {
  const handle = root.querySelector<HTMLElement>(':scope > .md-block-handle')
  if (!handle) return () => {}
  let last: string | undefined
  let fade: Animation | undefined
  const observer = new MutationObserver(() => {
    const place = handle.hidden ? undefined : `${handle.style.left} ${handle.style.top}`
    if (place !== undefined && place !== last) {
      fade?.cancel()
      const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
      fade = handle.animate({ opacity: [0, 1] }, { duration: isStill ? 0 : FADE_IN_MS, easing: 'ease-out' })
    }
    last = place
  })
  observer.observe(handle, { attributeFilter: ['hidden', 'style'] })
  return () => {
    observer.disconnect()
    fade?.cancel()
  }
}

/**
 * Sets CSS variables on the column: the free width beside it, for content that may be wider than the text, and the width of what stands beside
 * the page, such as the outline, where a click still means the text.
 */
export function trackPageRoom(column: HTMLElement): () => void {
  const page = column.parentElement
  if (!page) return () => {}
  const observer = new ResizeObserver(() => {
    const { paddingLeft, paddingRight } = getComputedStyle(page)
    const inner = page.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
    column.style.setProperty('--page-room-end', `${Math.max(0, (inner - column.offsetWidth) / 2)}px`)
    const scroller = scrollingAncestorOf(page)
    if (!scroller) return
    const rest = (scroller.getBoundingClientRect().left - page.getBoundingClientRect().right) / scaleOf(page) + scroller.clientWidth
    column.style.setProperty('--page-beside', `${Math.max(0, Math.floor(rest))}px`)
  })
  observer.observe(page)
  observer.observe(column)
  return () => observer.disconnect()
}
