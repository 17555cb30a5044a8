/** How long elements may take to arrive before the rest of a view is given up. */
export const RESTORE_LIMIT_MS = 5000
export const RESTORE_EVERY_MS = 50

/** The place of an element under its tab's root, as child numbers: another window that draws the same tab finds its own by it. */
export type ElementPath = readonly number[]

/** Where a person had scrolled to and what had the keyboard, in a tab that goes to another window. */
export type TabView = {
  focus: ElementPath | null
  scrolls: { left: number; path: ElementPath; top: number }[]
}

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
    .filter(({ scrollLeft, scrollTop }) => scrollLeft !== 0 || scrollTop !== 0)
    .flatMap((element) => {
      const path = pathTo(root, element)
      return path ? [{ left: element.scrollLeft, path, top: element.scrollTop }] : []
    })
  const { activeElement } = document
  const focus = (activeElement && root.contains(activeElement) && pathTo(root, activeElement)) || null
  return scrolls.length || focus ? { focus, scrolls } : undefined
}

/** Puts a view back as its elements arrive. `onDone` is told once, also when time ran out; the answered function stops it untold. */
export function restoreTabView(root: Element, view: TabView, onDone: () => void): () => void {
  let { focus, scrolls } = view
  const start = performance.now()
  function step(): boolean {
    scrolls = scrolls.filter(({ left, path, top }) => {
      const element = elementAt(root, path)
      element?.scrollTo({ behavior: 'instant', left, top })
      // Its content may still be too short for the place.
      return element?.scrollLeft !== left || element.scrollTop !== top
    })
    const focused = focus && elementAt(root, focus)
    if (focused instanceof HTMLElement) {
      focused.focus({ preventScroll: true })
      focus = null
    }
    return (!scrolls.length && !focus) || performance.now() - start > RESTORE_LIMIT_MS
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
