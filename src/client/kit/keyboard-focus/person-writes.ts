import { isTypingTarget } from '../tools/is-typing-target.ts'

// Tracks what has the focus, and whether the person put it there. Things that appear late need to know that.

export const isShown = (element: Element): boolean =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')

/** The focused element, or undefined if nothing in particular has the focus. */
export const keyboardHolder = (): Element | undefined =>
  document.activeElement === document.body ? undefined : (document.activeElement ?? undefined)

/** Whether the person's last action was to enter a text field or to type in it. */
let isWriting = false

/**
 * Whether the person is writing in a visible text field. Anything that appears by itself, or long after it was requested, must then leave
 * the focus alone.
 */
export function isPersonWriting(): boolean {
  const holder = keyboardHolder()
  return isWriting && holder !== undefined && isTypingTarget(holder) && isShown(holder)
}

/** When the person last clicked something other than a text field, or pressed a shortcut. */
let pressedAt = -Infinity

/** Counts a click or shortcut as the person's last action. The page itself never sees the shortcuts that the main process takes. */
export function notePress(): void {
  isWriting = false
  pressedAt = performance.now()
}

/** When the person last typed in a text field. */
let typedAt = -Infinity
const TYPES_ON_WITHIN_MS = 5000

/** Whether the person is in the middle of a sentence, even if the app has borrowed the focus for an agent's key. */
export const isPersonTyping = (withinMs = TYPES_ON_WITHIN_MS): boolean => typedAt > pressedAt && performance.now() - typedAt < withinMs

/** Whether the person has typed lately, even if they have pressed Enter or a shortcut since, as between the cells of a table. */
export const hasPersonTyped = (withinMs: number): boolean => performance.now() - typedAt < withinMs

const PAUSE_LOOKED_FOR_MS = 200

/** Resolves when the person isn't in the middle of a sentence. What appears by itself and takes the keyboard waits for that. */
export async function pauseInTyping(): Promise<void> {
  while (isPersonTyping()) await new Promise((next) => void setTimeout(next, PAUSE_LOOKED_FOR_MS))
}

/** Keys that edit or select text even with Control or Command, and the modifier keys themselves. */
const EDITS = /^([acvxyz]|Arrow\w+|Home|End|Backspace|Delete|Shift|Control|Meta|Alt\w*)$/i

const pressesButton = ({ key, target }: KeyboardEvent) =>
  key === ' ' && target instanceof Element && target.matches('button, [role=button]')

/** In a text of several lines, Enter ends a line or sends a message. */
const endsLine = ({ key, target }: KeyboardEvent) => key === 'Enter' && isTypingTarget(target) && !(target instanceof HTMLInputElement)

const leadsElsewhere = (event: KeyboardEvent): boolean => {
  const { altKey, ctrlKey, isComposing, key, metaKey } = event
  if (isComposing || endsLine(event)) return false
  return key === 'Enter' || key === 'Escape' || pressesButton(event) || ((altKey || ctrlKey || metaKey) && !EDITS.test(key))
}

/** Tracks the person's input until `signal` aborts. */
export function watchWriting(signal: AbortSignal): void {
  const listening = { capture: true, passive: true, signal }
  const enter = ({ target, type }: Event) => {
    isWriting = isTypingTarget(target)
    if (type === 'pointerdown' && !isWriting) notePress()
  }
  addEventListener('pointerdown', enter, listening)
  addEventListener('focusin', enter, listening)
  addEventListener('keydown', (event) => leadsElsewhere(event) && notePress(), listening)
  const write = ({ isTrusted }: Event) => {
    if (!isTrusted) return
    isWriting = true
    typedAt = performance.now()
  }
  addEventListener('input', write, listening)
  // Whoever turns to another program has ended their sentence. If a page in the window has the keyboard instead, the field isn't active.
  const leave = ({ target }: Event) => {
    if (target === window && isTypingTarget(document.activeElement)) typedAt = -Infinity
  }
  addEventListener('blur', leave, listening)
}

/** Moves the focus without counting it as the person's own action. */
export function focusForPerson(focus: () => void): void {
  const before = isWriting
  focus()
  isWriting = before
}
