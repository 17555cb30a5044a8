import { isTextField } from '../undo/field-history.ts'

const SECOND_CLICK_WITHIN_MS = 500
const SECOND_CLICK_WITHIN_PX = 6
const REST_OF_CLICK = ['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const
/** Whatever reacts to a click can have the focus. */
const CONTROL = 'a, button, input, label, select, summary, textarea, [contenteditable=true], [tabindex]'

type Press = { control: Element | null; at: number; x: number; y: number }

/**
 * Many people double-click out of habit. When the first click has put something else under the pointer, such as the next row of a list, this
 * leaves out the second one. Text fields still take it, since it only moves their caret. Returns a function that stops this.
 */
export function leaveOutSecondClicks(): () => void {
  const installed = new AbortController()
  const listening = { capture: true, signal: installed.signal }
  /** The first press, with the time and the place of the latest. Undefined once its second click has been left out. */
  let first: Press | undefined
  let isElsewhere = false
  let isLeftOut = false

  addEventListener(
    'pointerdown',
    (event) => {
      const { button, clientX: x, clientY: y, target, timeStamp: at } = event
      const control = target instanceof Element ? target.closest(CONTROL) : null
      const isNext = first !== undefined && button === 0 && at - first.at < SECOND_CLICK_WITHIN_MS && isNear(first, { x, y })
      isElsewhere = isNext && control !== first?.control && !takesCaret(target)
      isLeftOut = false
      first = { control: isNext && first ? first.control : control, at, x, y }
      if (isElsewhere) event.stopImmediatePropagation()
    },
    listening,
  )
  const leaveOut = (event: MouseEvent) => {
    // Only here does the browser say whether it counts a double click. Clicks by an agent or an assistive program are each one of their own.
    if (event.type === 'mousedown') isLeftOut = isElsewhere && event.detail > 1
    if (!isLeftOut) return
    first = undefined
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of REST_OF_CLICK) addEventListener(type, leaveOut, listening)
  return () => installed.abort()
}

const isNear = (one: { x: number; y: number }, other: { x: number; y: number }) =>
  Math.abs(one.x - other.x) <= SECOND_CLICK_WITHIN_PX && Math.abs(one.y - other.y) <= SECOND_CLICK_WITHIN_PX
const takesCaret = (target: EventTarget | null) => isTextField(target) || (target instanceof HTMLElement && target.isContentEditable)
