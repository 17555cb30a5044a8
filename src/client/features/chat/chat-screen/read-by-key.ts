import type { ReadingKey } from '../composer/reading-keys.ts'

/** How much of the view to turn at once. A line or two stays visible, so that the reader can find their place. */
const PAGE = 0.875

/** The page that each viewport is still scrolling to. */
const turning = new WeakMap<HTMLElement, { from: number; to: number }>()

/** Scrolls a transcript by a key that was pressed in the reply box, as if the focus were in the transcript. */
export function readByKey(viewport: HTMLElement, key: ReadingKey): void {
  viewport.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }))
  if (key !== 'PageUp' && key !== 'PageDown') return
  // The browser itself scrolls only for a real key press.
  const { clientHeight, scrollHeight, scrollTop } = viewport
  const left = stillToTurn(viewport)
  const wanted = scrollTop + left + (key === 'PageUp' ? -PAGE : PAGE) * clientHeight
  const to = Math.max(0, Math.min(wanted, scrollHeight - clientHeight))
  turning.set(viewport, { from: scrollTop, to })
  viewport.addEventListener('scrollend', () => turning.delete(viewport), { once: true })
  // A smooth scroll starts slowly, so with a held key it would never get anywhere.
  const isAtOnce = left !== 0 || matchMedia('(prefers-reduced-motion: reduce)').matches
  viewport.scrollTo({ behavior: isAtOnce ? 'instant' : 'smooth', top: to })
}

function stillToTurn(viewport: HTMLElement): number {
  const { scrollTop } = viewport
  const { from, to } = turning.get(viewport) ?? { from: scrollTop, to: scrollTop }
  // If the view is no longer between the two positions, older messages were loaded above it, and the turn is over.
  return (scrollTop - from) * (scrollTop - to) <= 0 ? to - scrollTop : 0
}
