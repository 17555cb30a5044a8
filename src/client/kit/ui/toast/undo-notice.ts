import { isShown } from '../../keyboard-focus/person-writes.ts'

const VISIBLE = '[data-sonner-toast][data-removed=false][data-visible=true]'

/** Clicks "Undo" in the newest visible toast that has such a button. */
export function undoNewestNotice(): void {
  const placeOf = (button: Element) => Number(button.closest<HTMLElement>(VISIBLE)?.dataset.index)
  const buttons = Array.from(document.querySelectorAll<HTMLElement>(`${VISIBLE} [data-undo]`)).filter(isShown)
  // The layer counts from the newest.
  buttons.toSorted((one, other) => placeOf(one) - placeOf(other))[0]?.click()
}
