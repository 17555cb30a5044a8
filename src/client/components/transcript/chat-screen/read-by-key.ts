import type { ReadingKey } from '../../composer/reading-keys.ts'

/** A line or two of what was in view stays there, to read on from. */
const PAGE = 0.875

/** The page that each view is still turning to. */
const turning = new WeakMap<HTMLElement, { from: number; to: number }>()

/** Moves through a transcript by a key that was pressed in the reply box, as if the keyboard were in the transcript. */
export function readByKey(viewport: HTMLElement, key: ReadingKey): void {
  viewport.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }))
  if (key !== 'PageUp' && key !== 'PageDown') return
  // The browser scrolls for a real key alone.
  const { clientHeight, scrollHeight, scrollTop } = viewport
  const left = stillToTurn(viewport)
  const wanted = scrollTop + left + (key === 'PageUp' ? -PAGE : PAGE) * clientHeight
  const to = Math.max(0, Math.min(wanted, scrollHeight - clientHeight))
  turning.set(viewport, { from: scrollTop, to })
  viewport.addEventListener('scrollend', () => turning.delete(viewport), { once: true })
  // Each glide begins slowly: with a key that is held none would get anywhere.
  const isAtOnce = left !== 0 || matchMedia('(prefers-reduced-motion: reduce)').matches
  viewport.scrollTo({ behavior: isAtOnce ? 'instant' : 'smooth', top: to })
}

function stillToTurn(viewport: HTMLElement): number {
  const { scrollTop } = viewport
  const { from, to } = turning.get(viewport) ?? { from: scrollTop, to: scrollTop }
  // Older messages that have come above move the view out of its way.
  return (scrollTop - from) * (scrollTop - to) <= 0 ? to - scrollTop : 0
}
