import { createContext } from 'react'
import { isShown } from '../../../../kit/keyboard-focus/person-writes.ts'

/** Focuses the reply box below the dock. The chat's screen provides it. */
export const FocusReplyBoxContext = createContext<() => void>(() => {})

/** Moves the focus to a card's question, which is marked `data-card-home`. Returns false if no card is drawn. */
export function focusDockedCard(root: Element): boolean {
  const question = Array.from(root.querySelectorAll<HTMLElement>('[data-card-home]')).find(isShown)
  question?.focus({ preventScroll: true })
  return question !== undefined && document.activeElement === question
}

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
