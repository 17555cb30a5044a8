import { RESTORED_EVENT } from '../../kit/tools/restored-event.ts'
import { ROW_WANTED_EVENT } from '../../kit/tools/row-wanted-event.ts'
import { isPersonWriting } from '../../kit/keyboard-focus/person-writes.ts'

/** How long to wait for a field to appear before giving up. After that, the person is busy elsewhere. */
export const RESTORE_LIMIT_MS = 5000
/** How long to wait for a scrolled element, because a large chat may still be loading. */
const SCROLL_LIMIT_MS = 60_000
export const RESTORE_EVERY_MS = 50

/** The position of an element within its tab, as child indexes. Another window that draws the same tab can find its element this way. */
type ElementPath = readonly number[]

/** The scroll positions and focus of a tab that moves to another window. */
type TabView = {
  focus: ElementPath | null
  scrolls: KeptScroll[]
}

type KeptScroll = {
  left: number
  path: ElementPath
  top: number
  /** In a list of messages, the first visible one and its position in the view, because older messages may load above it later. */
  row?: { id: string; top: number }
}

/** A list that follows its end will do so again by itself. */
const FOLLOWS = '[data-scroll-mode=follow]'
/** If the person has already scrolled a list, leave it where it is. */
const IS_READ = '[data-scroll-mode=keep]'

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
  const scrolls = [root, ...root.querySelectorAll('*')]
    .filter((element) => (element.scrollLeft !== 0 || element.scrollTop !== 0) && !element.matches(FOLLOWS))
    .flatMap((element): KeptScroll[] => {
      const path = pathTo(root, element)
      const row = rowAtTop(element)
      return path ? [{ left: element.scrollLeft, path, top: element.scrollTop, ...(row && { row }) }] : []
    })
  const { activeElement } = document
  const focus = (activeElement && root.contains(activeElement) && pathTo(root, activeElement)) || null
  return scrolls.length || focus ? { focus, scrolls } : undefined
}

/** The distance from the top of a scroll container to an element in it, in layout pixels. */
const topIn = (scroller: Element, element: Element) =>
  (element.getBoundingClientRect().top - scroller.getBoundingClientRect().top) / (scroller.currentCSSZoom ?? 1)

function rowAtTop(scroller: Element): KeptScroll['row'] {
  const { bottom, top } = scroller.getBoundingClientRect()
  const rows = Array.from(scroller.querySelectorAll('[data-message-id]'))
  const topOf = (one: Element) => one.getBoundingClientRect().top
  // If no message begins in the view, take the long one that fills it.
  const row = rows.find((one) => topOf(one) >= top && topOf(one) < bottom) ?? rows.findLast((one) => topOf(one) < top)
  const id = row?.getAttribute('data-message-id')
  return row && id ? { id, top: topIn(scroller, row) } : undefined
}

/**
 * Restores a tab's view as its elements appear. Calls `onDone` once, even if time runs out. The returned function stops this without
 * calling it.
 */
export function restoreTabView(root: Element, view: TabView, onDone: () => void): () => void {
  let { focus, scrolls } = view
  const start = performance.now()
  function step(): boolean {
    scrolls = scrolls.filter(({ left, path, row, top: kept }) => {
      const element = elementAt(root, path)
      if (element?.matches(IS_READ)) return false
      const drawn = row && element?.querySelector(`[data-message-id="${CSS.escape(row.id)}"]`)
      if (row && !drawn) element?.dispatchEvent(new CustomEvent(ROW_WANTED_EVENT, { detail: row.id }))
      if (!element || (row && !drawn)) return true
      const top = row && drawn ? Math.round(element.scrollTop + topIn(element, drawn) - row.top) : kept
      element.scrollTo({ behavior: 'instant', left, top })
      // The content may still be too short for this position.
      if (element.scrollLeft !== left || Math.abs(element.scrollTop - top) >= 1) return true
      element.dispatchEvent(new Event(RESTORED_EVENT))
      return false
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
