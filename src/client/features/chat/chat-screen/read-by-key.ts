import type { ReadingKey } from '../composer/reading-keys.ts'

/** How much of the view to turn at once. A line or two stays visible, so that the reader can find their place. */
const PAGE = 0.875
/** The part of the way that is scrolled in each frame. */
const STEP = 0.3

/** How far each viewport still has to scroll. */
const turning = new WeakMap<HTMLElement, number>()

/** Scrolls a transcript by a key that was pressed in the reply box, as if the focus were in the transcript. */
export function readByKey(viewport: HTMLElement, key: ReadingKey): void {
  viewport.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }))
  if (key !== 'PageUp' && key !== 'PageDown') return void turning.delete(viewport)
  // The browser itself scrolls only for a real key press.
  const left = turning.get(viewport)
  turning.set(viewport, (left ?? 0) + (key === 'PageUp' ? -PAGE : PAGE) * viewport.clientHeight)
  if (left === undefined) turn(viewport)
}

/** Goes on from wherever the view is. Older messages that are drawn on the way move it, and a smooth scroll would end in the wrong place. */
function turn(viewport: HTMLElement): void {
  const left = turning.get(viewport) ?? 0
  // The view may have gone to the end since, such as with a message that was sent.
  const isOver = viewport.dataset.scrollMode !== 'keep'
  const isLast = Math.abs(left) < 2 || matchMedia('(prefers-reduced-motion: reduce)').matches
  if (!isOver) viewport.scrollBy({ behavior: 'instant', top: isLast ? left : left * STEP })
  if (isOver || isLast) return void turning.delete(viewport)
  turning.set(viewport, left * (1 - STEP))
  requestAnimationFrame(() => turn(viewport))
}
