import { MIDDLE_BUTTON } from '../../../hooks/open-files/click-gestures.ts'
import { isTypingTarget } from '../../../lib/is-typing-target.ts'
import { letGoOfList } from '../chat-list/keyboard-hold.ts'
import { isShown, keyboardHolder, watchWriting } from './person-writes.ts'
import { fieldNow, focusLeftField, focusScreenHome, rememberFields, type Left } from './screen-home.ts'

/** A button that a press leaves the keyboard alone for: not one that is dragged, nor a tab, which takes it. */
const isPlainButton = (target: EventTarget | null) => {
  const button = target instanceof Element ? target.closest('button, [role=button]') : null
  return button !== null && button.getAttribute('role') !== 'tab' && !button.closest('[draggable=true]')
}

const isBeside = (one: Element, other: Element) => one.closest('[data-app-tab-active]') === other.closest('[data-app-tab-active]')

function ancestorsOf(element: Element): Element[] {
  const ancestors: Element[] = []
  for (let at = element.parentElement; at; at = at.parentElement) ancestors.push(at)
  return ancestors
}

/** Keeps the keyboard with the person's words, whatever is pressed or taken away. Answers how to stop. */
export function installKeyboardHome(): () => void {
  const installed = new AbortController()
  const { signal } = installed
  let isButtonPressed = false
  /** Where the person wrote before the press. */
  let written: Left | undefined
  restCaret(signal)
  watchWriting(signal)
  rememberFields(signal)

  addEventListener('pointerdown', letGoOfList, { capture: true, signal })
  addEventListener(
    'mousedown',
    (event) => {
      isButtonPressed = event.button === 0 && isPlainButton(event.target)
      written = fieldNow()
      if (isButtonPressed) event.preventDefault()
    },
    { signal },
  )
  addEventListener(
    'mouseup',
    (event) => {
      // On Linux it pastes what is selected, into whatever has the keyboard: only where the person points at it is that meant.
      if (event.button === MIDDLE_BUTTON && !isTypingTarget(event.target)) event.preventDefault()
    },
    { capture: true, signal },
  )
  addEventListener(
    'click',
    ({ detail }) => {
      const [wasButton, before] = [isButtonPressed, written]
      isButtonPressed = false
      written = undefined
      requestAnimationFrame(() => {
        const holder = keyboardHolder()
        // A link has to take the keyboard as it is pressed, so that it can be dragged. Words that follow are not for it.
        if (detail > 0 && before && holder?.matches('a[href]') && isBeside(holder, before.field)) return void focusLeftField(before)
        if (holder ? !isShown(holder) : wasButton) focusScreenHome({ leaving: false })
      })
    },
    { capture: true, signal },
  )
  addEventListener(
    'focusout',
    ({ relatedTarget, target }) => {
      if (relatedTarget || !(target instanceof Element)) return
      const around = ancestorsOf(target)
      requestAnimationFrame(() => {
        const isGone = !isShown(target) || target.matches(':disabled')
        if (!keyboardHolder() && isGone) focusScreenHome({ around, leaving: false })
      })
    },
    { signal },
  )
  return () => installed.abort()
}

/** As long as desktops let a caret blink after the last key or press. */
const BLINKS_FOR_MS = 10_000
const MARK = 'data-still-caret'

/**
 * Lets the caret stand still in a window that nobody touches: each blink draws the window anew, twice a second, which is most of what
 * an open window costs. Until `signal` aborts.
 */
function restCaret(signal: AbortSignal): void {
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
