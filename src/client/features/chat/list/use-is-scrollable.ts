import { useLayoutEffect, useState } from 'react'

/**
 * Whether a list's content is taller than the list. The fade at its edges follows the scroll position, and wouldn't disappear by itself
 * once the content fits.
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
