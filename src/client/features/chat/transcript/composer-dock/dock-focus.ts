import { createContext } from 'react'

/** Focuses the reply box below the dock. The chat's screen provides it. */
export const FocusReplyBoxContext = createContext<() => void>(() => {})

/** Moves the focus into a card: to the answer marked `data-card-home`, or else to the card's first button. */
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

/** Scrolls a list just far enough to show the whole row that the person is typing in. */
export function revealTypedRow(list: HTMLElement): void {
  const field = document.activeElement
  if (!(field instanceof HTMLTextAreaElement) || !list.contains(field)) return
  const row = Array.from(list.children).find((child) => child.contains(field))
  if (!row) return
  const shown = list.getBoundingClientRect()
  // In a zoomed window, measured lengths are larger than scroll distances.
  const zoom = shown.height / list.offsetHeight || 1
  const hidden = (row.getBoundingClientRect().bottom - shown.bottom) / zoom
  if (hidden > 0) list.scrollTop += hidden
}
