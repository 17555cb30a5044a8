import { focusForPerson } from './person-writes.ts'

const MARK = 'data-quiet-focus'

/**
 * Gives an element the keyboard in place of the person: without scrolling, and without a ring where nobody looks. The ring is there
 * from the next key on.
 */
export function focusQuietly(element: HTMLElement): void {
  // A box for words shows its caret.
  if (!element.isContentEditable) {
    element.setAttribute(MARK, '')
    const heard = new AbortController()
    const end = () => {
      element.removeAttribute(MARK)
      heard.abort()
    }
    addEventListener('keydown', end, { capture: true, signal: heard.signal })
    element.addEventListener('blur', end, { signal: heard.signal })
  }
  focusForPerson(() => element.focus({ preventScroll: true }))
}
