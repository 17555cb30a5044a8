import { placeOfKeyboardPage } from '../../common/tabs/page-places.ts'
import { SMALL_WINDOW } from '../../kit/keyboard-focus/screen-home.ts'

/** How to close each small window, by its element. */
const closers = new WeakMap<Element, () => void>()

/** Lets a shortcut close a small window. Returns a function that undoes this. */
export function registerSmallWindow(element: Element, close: () => void): () => void {
  closers.set(element, close)
  return () => void closers.delete(element)
}

/** Closes the small window that has the focus. Returns false if none has it. */
export function closeSmallWindow(): boolean {
  const element = (placeOfKeyboardPage() ?? document.activeElement)?.closest(SMALL_WINDOW)
  const close = element && closers.get(element)
  close?.()
  return close !== undefined && close !== null
}
