import type { ReadingKey } from '../../composer/reading-keys.ts'

/** A line or two of what was in view stays there, to read on from. */
const PAGE = 0.875

/** Moves through a transcript by a key that was pressed in the reply box, as if the keyboard were in the transcript. */
export function readByKey(viewport: HTMLElement, key: ReadingKey): void {
  viewport.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }))
  if (key !== 'PageUp' && key !== 'PageDown') return
  // The browser scrolls for a real key alone.
  const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
  viewport.scrollBy({ behavior, top: (key === 'PageUp' ? -PAGE : PAGE) * viewport.clientHeight })
}
