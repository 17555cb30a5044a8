import { createContext } from 'react'

/** Puts the keyboard into the reply box under the dock. The chat's screen provides it. */
export const FocusReplyBoxContext = createContext<() => void>(() => {})

/** Moves the keyboard into a card: to the answer that it marks as its first, or else to its first button. */
export function focusDockedCard(root: Element): boolean {
  for (const selector of ['[data-card-home]', 'button']) {
    for (const element of root.querySelectorAll<HTMLElement>(selector)) {
      if (!canFocus(element)) continue
      element.focus({ preventScroll: true })
      if (document.activeElement === element) return true
    }
  }
  return false
}

const canFocus = (element: HTMLElement): boolean =>
  !element.matches(':disabled') && !element.closest('[inert]') && element.checkVisibility({ visibilityProperty: true })

/** Scrolls a list just as far as the row needs in which the person types. */
export function revealTypedRow(list: HTMLElement): void {
  const field = document.activeElement
  if (!(field instanceof HTMLTextAreaElement) || !list.contains(field)) return
  const row = Array.from(list.children).find((child) => child.contains(field))
  if (!row) return
  const shown = list.getBoundingClientRect()
  // On screen a zoomed window's lengths are longer than those that it scrolls by.
  const zoom = shown.height / list.offsetHeight || 1
  const hidden = (row.getBoundingClientRect().bottom - shown.bottom) / zoom
  if (hidden > 0) list.scrollTop += hidden
}
