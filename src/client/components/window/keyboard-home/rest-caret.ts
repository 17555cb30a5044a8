/** As long as desktops let a caret blink after the last key or press. */
const BLINKS_FOR_MS = 10_000
const MARK = 'data-still-caret'

/**
 * Lets the caret stand still in a window that nobody touches: each blink draws the window anew, twice a second, which is most of what
 * an open window costs. Until `signal` aborts.
 */
export function restCaret(signal: AbortSignal): void {
  const root = document.documentElement
  let timer: ReturnType<typeof setTimeout>
  const rest = () => root.setAttribute(MARK, '')
  const wake = () => {
    clearTimeout(timer)
    timer = setTimeout(rest, BLINKS_FOR_MS)
    if (root.hasAttribute(MARK)) root.removeAttribute(MARK)
  }
  for (const touch of ['keydown', 'pointerdown', 'focus']) addEventListener(touch, wake, { capture: true, passive: true, signal })
  signal.addEventListener('abort', () => {
    clearTimeout(timer)
    root.removeAttribute(MARK)
  })
  wake()
}
