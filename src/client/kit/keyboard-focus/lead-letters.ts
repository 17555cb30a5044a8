import { isTypingTarget } from '../tools/is-typing-target.ts'
import { focusHomeIn, focusedField, LAYER, SMALL_WINDOW, writeOnIn } from './screen-home.ts'
import { isShown } from './person-writes.ts'

/** What a letter or digit may do something in, such as find a row, begin a cell or change a zoom. */
const HAS_OWN_KEYS = [
  LAYER,
  ...['application', 'grid', 'listbox', 'radiogroup', 'slider', 'tree', 'treegrid'].map((role) => `[role=${role}]`),
  'audio, canvas, iframe, video, [data-guest], [data-chat-list], [data-file-system-listing], [data-slot=docked-card]',
  // A folder whose rows are still to be drawn.
  ':focus:has(> [data-file-system-listing])',
].join()
/** Stands in the page while a dialog covers it. */
const MODAL = '[aria-modal=true], [data-base-ui-focus-guard]'
const SCREEN = '[data-app-tab-active]'
/** What has a writing place of its own. */
const PLACE = `${SMALL_WINDOW}, [data-tab-screen], ${SCREEN}`

const LETTER = /^[\p{L}\p{M}\p{N}]+$/u

/** The text of several lines in which the person last wrote, for each screen and small window. */
const writtenIn = new WeakMap<Element, HTMLElement>()

const isWritingPlace = (field: HTMLElement) => field.isContentEditable || field.matches('textarea')

/** The text in the focused element, such as that of a file which has just been opened and scrolls by keys. */
const textIn = (holder: Element) =>
  holder === document.body
    ? undefined
    : Array.from(holder.querySelectorAll<HTMLElement>('[contenteditable=true], textarea')).find((field) => isShown(field))

/**
 * Leads letters and digits that would go nowhere to where the person last wrote on the screen, or else to its text box. They may have
 * clicked on a reply or gone to a tab, and then write on. Active until `signal` aborts.
 */
export function leadLetters(signal: AbortSignal): void {
  const remember = () => {
    const place = document.activeElement?.closest(PLACE)
    const field = place && focusedField()
    if (field && isWritingPlace(field)) writtenIn.set(place, field)
  }
  addEventListener('focusin', remember, { signal })
  // After everything else on the page, which may use the key.
  addEventListener('keydown', (event) => isLetter(event) && !event.defaultPrevented && lead(), { signal })
}

const isLetter = (event: KeyboardEvent) => {
  const isShortcut = (event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState('AltGraph')
  return !isShortcut && !event.isComposing && (event.key === 'Dead' || (Array.from(event.key).length === 1 && LETTER.test(event.key)))
}

/** Moves the focus. The browser then inserts the letter there. */
function lead(): void {
  const { activeElement } = document
  if (!activeElement || isTypingTarget(activeElement) || activeElement.closest(HAS_OWN_KEYS) || document.querySelector(MODAL)) return
  const place = activeElement.closest(PLACE) ?? Array.from(document.querySelectorAll(SCREEN)).find(isShown)
  if (!place) return
  const field = textIn(activeElement) ?? writtenIn.get(place)
  if (field && place.contains(field) && writeOnIn(field)) return
  const box = Array.from(place.querySelectorAll('[data-keyboard-home]')).find((home) => isTypingTarget(home) && isShown(home))
  if (box) focusHomeIn(box)
}

/** Inserts words where their letters would have gone. What has the focus may still be drawing its text. */
export function typeWhereLed(words: string): void {
  lead()
  if (isTypingTarget(document.activeElement)) document.execCommand('insertText', false, words)
}

/** Whether the focused part of the screen may still get the text that the person wants to write in. */
export function isTextAwaited(): boolean {
  const { activeElement: holder } = document
  return holder !== null && holder.matches('[data-keyboard-home]') && !isTypingTarget(holder) && !textIn(holder)
}
