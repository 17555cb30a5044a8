import { useCallback, useState } from 'react'

/** How close to the visible part of its scrolling container an element counts as near: about one screen. */
const NEAR_PX = 800

/** Becomes true once the element under `ref` comes near the visible part, and stays true, so that rendered content isn't removed again. */
export function useNearViewport(): { isNear: boolean; ref: (element: Element | null) => (() => void) | undefined } {
  const [isNear, setNear] = useState(false)
  const ref = useCallback((element: Element | null) => (element ? onceNear(element, () => setNear(true)) : undefined), [])
  return { isNear, ref }
}

/** Calls `tell` once, when an element comes near the visible part of its scrolling container. Returns a function that stops waiting. */
export function onceNear(element: Element, tell: () => void, nearPx = NEAR_PX): () => void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      observer.disconnect()
      tell()
    },
    // Use the container as the root, since the margin only extends the root. With the window as the root, the container would still clip
    // the element.
    { root: scrollingAncestorOf(element), rootMargin: `${nearPx}px 0px` },
  )
  observer.observe(element)
  return () => observer.disconnect()
}

/** Returns the nearest ancestor that scrolls vertically, below the body. */
export function scrollingAncestorOf(element: Element): HTMLElement | null {
  for (let parent = element.parentElement; parent && parent !== document.body; parent = parent.parentElement)
    if (/^(?:auto|scroll)$/.test(getComputedStyle(parent).overflowY)) return parent
  return null
}
