import { flushSync } from 'react-dom'

/** An element's width in its own CSS pixels, whatever zoom or transform applies. */
export const layoutWidth = (element: Element): number => Number.parseFloat(getComputedStyle(element).width) || 0

const resizes = new Map<Element, () => void>()
let observer: ResizeObserver | undefined

/**
 * Calls `onResize` in the same frame in which an element's width changes. All elements share one observer. `onResize` must not change the
 * element's height.
 */
export function observeWidth(element: Element, onResize: () => void): () => void {
  observer ??= new ResizeObserver((entries) => flushSync(() => entries.forEach(({ target }) => resizes.get(target)?.())))
  resizes.set(element, onResize)
  observer.observe(element)
  return () => {
    resizes.delete(element)
    observer?.unobserve(element)
  }
}
