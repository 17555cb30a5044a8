import { focusNothing } from './focus-nothing.ts'

/**
 * Gives a guest the keyboard as a click on its page does: the page has the focus, and not its element. From an element with the focus, the
 * browser would send the keyboard back to the page at the next click into the window, sometimes only after that has led elsewhere.
 */
export function focusGuest(guest: HTMLElement): void {
  const { activeElement } = document
  // Other elements don't take the focus then, either.
  if (guest.closest('[inert]') || !guest.checkVisibility({ visibilityProperty: true })) return
  if (activeElement === guest && !guest.matches(':focus-within')) return
  // The browser passes the keyboard on to no guest from another one.
  if (activeElement instanceof HTMLElement && activeElement.dataset.guest !== undefined) focusNothing()
  ;(guest as HTMLIFrameElement).contentWindow?.focus()
}
