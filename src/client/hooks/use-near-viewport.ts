import { useCallback, useState } from 'react'

/** How far outside the scrolling box an element counts as near: about one screen. */
const ROOT_MARGIN = '800px 0px'

/** Turns true once the element under `ref` comes near the view, and stays so: what was drawn once is not taken away again. */
export function useNearViewport(): { isNear: boolean; ref: (element: Element | null) => (() => void) | undefined } {
  const [isNear, setNear] = useState(false)
  const ref = useCallback((element: Element | null) => {
    if (!element) return undefined
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return
        observer.disconnect()
        setNear(true)
      },
      { root: scrollerOf(element), rootMargin: ROOT_MARGIN },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return { isNear, ref }
}

/** The nearest element around another that scrolls up and down, below the body. */
export function scrollerOf(element: Element): HTMLElement | null {
  for (let parent = element.parentElement; parent && parent !== document.body; parent = parent.parentElement)
    if (/^(?:auto|scroll)$/.test(getComputedStyle(parent).overflowY)) return parent
  return null
}
