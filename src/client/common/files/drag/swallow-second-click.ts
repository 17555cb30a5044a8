const SECOND_CLICK_WITHIN_PX = 6
const SECOND_CLICK_WITHIN_MS = 500
const PRESSES = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick']

/**
 * Call this after a click that put another element under the pointer. Ignores the second press if the person double-clicked out of habit.
 * `point` is the position of the click. All other presses work as usual.
 */
export function swallowSecondClick(point: { x: number; y: number }): void {
  const stopped = new AbortController()
  const stop = () => {
    clearTimeout(timer)
    stopped.abort()
  }
  let isClaimed = false
  let timer = setTimeout(() => {
    if (isClaimed) timer = setTimeout(stop, SECOND_CLICK_WITHIN_MS)
    else stop()
  }, SECOND_CLICK_WITHIN_MS)

  const onPress = (event: Event) => {
    if (!(event instanceof MouseEvent)) return
    isClaimed ||= isSecondPress(event, point)
    if (!isClaimed) return stop()
    event.stopImmediatePropagation()
    if (event.type === 'dblclick' || (event.type === 'click' && event.detail < 2)) stop()
  }
  for (const type of PRESSES) window.addEventListener(type, onPress, { capture: true, signal: stopped.signal })
}

const isSecondPress = ({ button, clientX, clientY, type }: MouseEvent, { x, y }: { x: number; y: number }) =>
  type === 'pointerdown' &&
  button === 0 &&
  Math.abs(clientX - x) <= SECOND_CLICK_WITHIN_PX &&
  Math.abs(clientY - y) <= SECOND_CLICK_WITHIN_PX
