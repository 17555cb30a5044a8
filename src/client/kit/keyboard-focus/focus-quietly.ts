import { focusForPerson } from './person-writes.ts'

const MARK = 'data-quiet-focus'

/** Focuses an element on behalf of the person: without scrolling, and without a focus ring until they press a key. */
export function focusQuietly(element: HTMLElement): void {
  // A text field shows its caret instead of a ring.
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
