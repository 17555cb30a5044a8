import { isTypingTarget } from '../../../lib/is-typing-target.ts'

// Who has the keyboard, and whether that is the person's own doing: what arrives late has to know.

export const isShown = (element: Element): boolean =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')

/** What has the keyboard; nothing while that is the page as a whole. */
export const keyboardHolder = (): Element | undefined =>
  document.activeElement === document.body ? undefined : (document.activeElement ?? undefined)

/** The last thing that the person did was to go to a field or to write in it, and nothing that leads elsewhere. */
let isWriting = false

/**
 * Whether the person writes in a field on show. Whatever comes up by itself or long after its press (a chat, a file, a page that has
 * loaded) leaves the keyboard there.
 */
export function isPersonWriting(): boolean {
  const holder = keyboardHolder()
  return isWriting && holder !== undefined && isTypingTarget(holder) && isShown(holder)
}

/** When the person last pressed something that is no field. */
let pressedAt = -Infinity
const ANSWERED_WITHIN_MS = 2000

/** Whether what comes up now is what the person has just asked for by a press or a chord, and not something that came by itself. */
export const isAnswerToPress = (): boolean => !isPersonWriting() && performance.now() - pressedAt < ANSWERED_WITHIN_MS

/** What changes or marks words also with Control or Command, and the keys for chords themselves. */
const EDITS = /^([acvxyz]|Arrow\w+|Home|End|Backspace|Delete|Shift|Control|Meta|Alt\w*)$/i

const leadsElsewhere = ({ altKey, ctrlKey, isComposing, key, metaKey }: KeyboardEvent): boolean =>
  !isComposing && (key === 'Enter' || key === 'Escape' || ((altKey || ctrlKey || metaKey) && !EDITS.test(key)))

/** Follows what the person does, until `signal` aborts. */
export function watchWriting(signal: AbortSignal): void {
  const listening = { capture: true, passive: true, signal }
  const enter = ({ target, type }: Event) => {
    isWriting = isTypingTarget(target)
    if (type === 'pointerdown' && !isWriting) pressedAt = performance.now()
  }
  addEventListener('pointerdown', enter, listening)
  addEventListener('focusin', enter, listening)
  const press = (event: KeyboardEvent) => {
    if (!leadsElsewhere(event)) return
    isWriting = false
    pressedAt = performance.now()
  }
  addEventListener('keydown', press, listening)
  addEventListener('input', ({ isTrusted }) => void (isWriting ||= isTrusted), listening)
}

/** Gives an element the keyboard without that counting as the person's own step. */
export function focusForPerson(focus: () => void): void {
  const before = isWriting
  focus()
  isWriting = before
}
