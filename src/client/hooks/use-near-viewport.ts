import { useCallback, useState } from 'react'

/** How far outside the scrolling box an element counts as near: about one screen. */
const NEAR_PX = 800

/** Turns true once the element under `ref` comes near the view, and stays so: what was drawn once is not taken away again. */
export function useNearViewport(): { isNear: boolean; ref: (element: Element | null) => (() => void) | undefined } {
  const [isNear, setNear] = useState(false)
  const ref = useCallback((element: Element | null) => (element ? onceNear(element, () => setNear(true)) : undefined), [])
  return { isNear, ref }
}

/** Tells once that an element has come near the view of the box that scrolls it. Answers how to stop waiting. */
export function onceNear(element: Element, tell: () => void, nearPx = NEAR_PX): () => void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      observer.disconnect()
      tell()
    },
    // The margin reaches beyond this box alone: as the root, the window would still see only what the box lets through.
    { root: scrollerOf(element), rootMargin: `${nearPx}px 0px` },
  )
  observer.observe(element)
  return () => observer.disconnect()
}

/** The nearest element around another that scrolls up and down, below the body. */
export function scrollerOf(element: Element): HTMLElement | null {
  for (let parent = element.parentElement; parent && parent !== document.body; parent = parent.parentElement)
    if (/^(?:auto|scroll)$/.test(getComputedStyle(parent).overflowY)) return parent
  return null
}
