import { RESTORED_EVENT } from '../../../kit/tools/restored-event.ts'
import { ROW_WANTED_EVENT } from '../../../kit/tools/row-wanted-event.ts'
import { isPersonWriting } from '../../../kit/keyboard-focus/person-writes.ts'
import { heldLineOf } from './held-line.ts'
import { scrolledIn } from './scrolled-elements.ts'

/** How long to wait for a field to appear before giving up. After that, the person is busy elsewhere. */
export const RESTORE_LIMIT_MS = 5000
/** How long to wait for a scrolled element, because a large chat may still be loading. */
const SCROLL_LIMIT_MS = 60_000
export const RESTORE_EVERY_MS = 50

/** The position of an element within its tab, as child indexes. Another window that draws the same tab can find its element this way. */
type ElementPath = readonly number[]

/** The scroll positions and focus of a tab, or of a part of it. */
export type TabView = {
  focus: ElementPath | null
  scrolls: KeptScroll[]
}

type KeptScroll = {
  left: number
  path: ElementPath
  top: number
  /** In a list of messages, the first visible one and its position in the view, because older messages may load above it later. */
  row?: { id: string; top: number }
  /** In texts, the paragraph at the top of the view, counted from that message, because the lines may break elsewhere later. */
  part?: { index: number; top: number }
}

/** A list that follows its end will do so again by itself. */
const FOLLOWS = '[data-scroll-mode=follow]'
/** If the person has already scrolled a list, leave it where it is. */
const IS_READ = '[data-scroll-mode=keep]'
const PARTS = '[data-prose] :is(h1, h2, h3, h4, h5, h6, li, p, pre, tr)'

export function pathTo(root: Element, element: Element): ElementPath | undefined {
  const path: number[] = []
  for (let at = element; at !== root;) {
    const parent = at.parentElement
    if (!parent) return undefined
    path.unshift(Array.prototype.indexOf.call(parent.children, at))
    at = parent
  }
  return path
}

export function elementAt(root: Element, path: ElementPath): Element | undefined {
  let at: Element | undefined = root
  for (const index of path) at = at?.children[index]
  return at
}

/** Reads a tab's scroll positions and focus. Returns undefined if there are none. */
export function captureTabView(root: Element): TabView | undefined {
  const scrolls = scrolledIn(root)
    .filter((element) => !element.matches(FOLLOWS))
    .flatMap((element): KeptScroll[] => {
      const path = pathTo(root, element)
      const row = rowAtTop(element)
      const part = partAtTop(element, row)
      const held = {
        ...(row && { row: { id: row.getAttribute('data-message-id') ?? '', top: topIn(element, row) } }),
        ...(part && { part }),
      }
      return path ? [{ left: element.scrollLeft, path, top: element.scrollTop, ...held }] : []
    })
  const { activeElement } = document
  const focus = (activeElement && root.contains(activeElement) && pathTo(root, activeElement)) || null
  return scrolls.length || focus ? { focus, scrolls } : undefined
}

/** The distance from the top of a scroll container to an element in it, in layout pixels. */
const topIn = (scroller: Element, element: Element) =>
  (element.getBoundingClientRect().top - scroller.getBoundingClientRect().top) / (scroller.currentCSSZoom ?? 1)

function rowAtTop(scroller: Element): Element | undefined {
  const { bottom, top } = scroller.getBoundingClientRect()
  const rows = Array.from(scroller.querySelectorAll('[data-message-id]'))
  const topOf = (one: Element) => one.getBoundingClientRect().top
  // If no message begins in the view, take the long one that fills it.
  return rows.find((one) => topOf(one) >= top && topOf(one) < bottom) ?? rows.findLast((one) => topOf(one) < top)
}

const partsFrom = (scroller: Element, row: Element | undefined) =>
  Array.from(scroller.querySelectorAll(PARTS)).filter(
    (part) => !row || row.compareDocumentPosition(part) & Node.DOCUMENT_POSITION_FOLLOWING,
  )

function partAtTop(scroller: Element, row: Element | undefined): KeptScroll['part'] {
  const { top } = scroller.getBoundingClientRect()
  const parts = partsFrom(scroller, row)
  const index = parts.findIndex((part) => part.getBoundingClientRect().bottom > top)
  return index < 0 ? undefined : { index, top: topIn(scroller, parts[index]) }
}

/**
 * Restores a tab's view as its elements appear. Calls `onDone` once, even if time runs out. The returned function stops this without
 * calling it.
 */
export function restoreTabView(root: Element, view: TabView, onDone: () => void): () => void {
  let { focus, scrolls } = view
  const start = performance.now()
  /** Where this has scrolled to so far. */
  const reached = new Map<Element, number>()
  function step(): boolean {
    scrolls = scrolls.filter(({ left, part, path, row, top: kept }) => {
      const element = elementAt(root, path)
      if (element?.matches(IS_READ)) return false
      const drawn = row && element?.querySelector(`[data-message-id="${CSS.escape(row.id)}"]`)
      if (row && !drawn) element?.dispatchEvent(new CustomEvent(ROW_WANTED_EVENT, { detail: row.id }))
      if (!element || (row && !drawn)) return true
      if (!row && isScrolledByOthers(element, reached.get(element))) return false
      const text = part && partsFrom(element, drawn ?? undefined)[part.index]
      const line = heldLineOf(element)
      if (line && part && text) {
        line.keep(text, part.top)
        element.scrollLeft = left
        return false
      }
      const [held, heldTop] = part && text ? [text, part.top] : [drawn, row?.top ?? 0]
      const top = held ? Math.round(element.scrollTop + topIn(element, held) - heldTop) : kept
      const wasThere = Math.abs((reached.get(element) ?? -1) - top) < 1
      element.scrollTo({ behavior: 'instant', left, top })
      reached.set(element, element.scrollTop)
      // The content may still be too short for this position.
      if (element.scrollLeft !== left || Math.abs(element.scrollTop - top) >= 1) return true
      element.dispatchEvent(new Event(RESTORED_EVENT))
      // What is above may still get its size.
      return !wasThere
    })
    const focused = focus && elementAt(root, focus)
    if (focused instanceof HTMLElement) {
      if (!isPersonWriting()) focused.focus({ preventScroll: true })
      focus = null
    }
    const passed = performance.now() - start
    if (passed > RESTORE_LIMIT_MS) focus = null
    return (!scrolls.length && !focus) || passed > SCROLL_LIMIT_MS
  }
  if (step()) {
    onDone()
    return () => {}
  }
  const timer = setInterval(() => {
    if (!step()) return
    clearInterval(timer)
    onDone()
  }, RESTORE_EVERY_MS)
  return () => clearInterval(timer)
}

/** A smaller step is the browser’s, which adjusts the view to what loads above it. */
const ADJUSTED_PX = 20

/** A link to a place in the text may have led there meanwhile. An element whose content gets shorter only moves back to its end. */
function isScrolledByOthers({ clientHeight, scrollHeight, scrollTop }: Element, before = 0): boolean {
  if (Math.abs(scrollTop - before) <= ADJUSTED_PX) return false
  return scrollTop > before || scrollTop < scrollHeight - clientHeight - 1
}
