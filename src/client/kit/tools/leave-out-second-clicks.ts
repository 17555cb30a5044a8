import { isTextField } from '../undo/field-history.ts'

const SECOND_CLICK_WITHIN_MS = 500
const SECOND_CLICK_WITHIN_PX = 6
const REST_OF_CLICK = ['mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'] as const
/** Whatever reacts to a click can have the focus. */
const CONTROL = 'a, button, input, label, select, summary, textarea, [contenteditable=true], [tabindex]'

/** Without a control once the click has done all that it can. */
type Press = { control?: Element | null; isOpen?: boolean; at: number; x: number; y: number }

/** The first press, with the time and the place of the latest. Undefined once its second click has been left out. */
let first: Press | undefined

/** Call this in a click that leads elsewhere from the same element, so that the second one doesn't lead on from there. */
export function swallowSecondClick(): void {
  if (first) first.control = undefined
}

/**
 * Many people double-click out of habit. When the first click has put something else under the pointer, such as the next row of a list, or
 * has opened what the second one would close, this leaves out the second one. Text fields still take it, since it only moves their caret.
 * Returns a function that stops this.
 */
export function leaveOutSecondClicks(): () => void {
  const installed = new AbortController()
  const listening = { capture: true, signal: installed.signal }
  /** The beginning of a click that may have to be left out. */
  let held: PointerEvent | undefined
  let isLeftOut = false

  addEventListener(
    'pointerdown',
    (event) => {
      if (!event.isTrusted) return
      const { button, clientX: x, clientY: y, target, timeStamp: at } = event
      const control = controlAt(target)
      const isNext = first !== undefined && button === 0 && at - first.at < SECOND_CLICK_WITHIN_MS && isNear(first, { x, y })
      const isOpen = isOpenBy(control)
      const isSame = control === first?.control && isOpen === first?.isOpen
      held = isNext && !isSame && !takesCaret(target) ? event : undefined
      isLeftOut = false
      first = { ...(isNext && first ? first : { control, isOpen }), at, x, y }
      if (held) event.stopImmediatePropagation()
    },
    listening,
  )
  const leaveOut = (event: MouseEvent) => {
    if (event.type === 'mousedown' && held) {
      // Only here does the browser say whether it counts a double click. Clicks by an agent or an assistive program are each one of their own.
      isLeftOut = event.detail > 1
      if (!isLeftOut) {
        const control = controlAt(held.target)
        if (first) Object.assign(first, { control, isOpen: isOpenBy(control) })
        held.target?.dispatchEvent(new PointerEvent(held.type, held))
      }
      held = undefined
    }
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
const controlAt = (target: EventTarget | null) => (target instanceof Element ? target.closest(CONTROL) : null)
/** Whether what the control opens and closes is open. Panes have pressed buttons. */
const isOpenBy = (control: Element | null) => (control?.ariaExpanded ?? control?.ariaPressed) === 'true'
const takesCaret = (target: EventTarget | null) => isTextField(target) || (target instanceof HTMLElement && target.isContentEditable)
