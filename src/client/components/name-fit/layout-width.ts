import { flushSync } from 'react-dom'

/** An element's width in its own CSS pixels, whatever zoom or movement it is drawn with. */
export const layoutWidth = (element: Element): number => Number.parseFloat(getComputedStyle(element).width) || 0

const resizes = new Map<Element, () => void>()
let observer: ResizeObserver | undefined

/**
 * One observer for all that is cut to fit, which is done in the frame that gave it another room. `element` must keep its height when
 * that happens.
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
