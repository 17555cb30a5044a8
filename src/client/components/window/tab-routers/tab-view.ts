import { RESTORED_EVENT } from '../../../lib/restored-event.ts'
import { ROW_WANTED_EVENT } from '../../../lib/row-wanted-event.ts'
import { isPersonWriting } from '../keyboard-home/person-writes.ts'

/** How long fields may take to arrive before they are given up: later on, a person is busy elsewhere. */
export const RESTORE_LIMIT_MS = 5000
/** What scrolls may still be read from a large chat. */
const SCROLL_LIMIT_MS = 60_000
export const RESTORE_EVERY_MS = 50

/** The place of an element under its tab's root, as child numbers: another window that draws the same tab finds its own by it. */
type ElementPath = readonly number[]

/** Where a person had scrolled to and what had the keyboard, in a tab that goes to another window. */
type TabView = {
  focus: ElementPath | null
  scrolls: KeptScroll[]
}

type KeptScroll = {
  left: number
  path: ElementPath
  top: number
  /** In a list of messages, the first that begins in the view, and where it stands there: what lies above it may be read later. */
  row?: { id: string; top: number }
}

/** A list that follows its end does so again. */
const FOLLOWS = '[data-scroll-mode=follow]'
/** One that the person has begun to scroll stays where they are, should the kept row come by. */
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

/** The view of a tab; nothing where nothing is scrolled and nothing in it has the keyboard. */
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

/** How far below the top of what scrolls an element in it stands, in layout pixels. */
const topIn = (scroller: Element, element: Element) =>
  (element.getBoundingClientRect().top - scroller.getBoundingClientRect().top) / (scroller.currentCSSZoom ?? 1)

function rowAtTop(scroller: Element): KeptScroll['row'] {
  const { bottom, top } = scroller.getBoundingClientRect()
  const rows = Array.from(scroller.querySelectorAll('[data-message-id]'))
  const topOf = (one: Element) => one.getBoundingClientRect().top
  // Of a long one only the middle may be in view.
  const row = rows.find((one) => topOf(one) >= top && topOf(one) < bottom) ?? rows.findLast((one) => topOf(one) < top)
  const id = row?.getAttribute('data-message-id')
  return row && id ? { id, top: topIn(scroller, row) } : undefined
}

/** Puts a view back as its elements arrive. `onDone` is told once, also when time ran out; the answered function stops it untold. */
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
      // Its content may still be too short for the place.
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
