/** An excerpt may still be read when the ask's tray is drawn. */
const DRAW_WAIT_FRAMES = 60

/** Puts the keyboard on the button that takes a new ask into a composer, once that stands beside the ask's file. */
export function focusMoveButton(askId: string, framesLeft = DRAW_WAIT_FRAMES): void {
  requestAnimationFrame(() => {
    const buttons = Array.from(document.querySelectorAll<HTMLElement>(`[data-moves-asks~="${askId}"]`))
    const button = buttons.find((each) => each.checkVisibility({ visibilityProperty: true }))
    if (button) button.focus()
    else if (framesLeft > 1) focusMoveButton(askId, framesLeft - 1)
  })
}
