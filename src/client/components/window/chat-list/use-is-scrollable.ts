import { useLayoutEffect, useState } from 'react'

/**
 * Whether a list's content is taller than the list. The fade at its edges follows the scroll position and would keep the last one
 * it drew after the list has come to fit.
 */
export function useIsScrollable(element: HTMLElement | null, rowCount: number): boolean {
  const [isScrollable, setScrollable] = useState(false)
  useLayoutEffect(() => {
    if (!element) return undefined
    const measure = () => setScrollable(element.scrollHeight > element.clientHeight)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [element, rowCount])
  return isScrollable
}
