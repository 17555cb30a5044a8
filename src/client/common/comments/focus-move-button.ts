import { isTypingTarget } from '../../kit/tools/is-typing-target.ts'

/** Drawing the tray may have to wait for the ask's excerpt. */
const DRAW_WAIT_FRAMES = 60

/**
 * Focuses the button that moves a new ask into a composer, once that button is drawn beside the ask's file. In a text to write in, the
 * person writes on instead.
 */
export function focusMoveButton(askId: string, framesLeft = DRAW_WAIT_FRAMES): void {
  requestAnimationFrame(() => {
    if (isTypingTarget(document.activeElement)) return
    const buttons = Array.from(document.querySelectorAll<HTMLElement>(`[data-moves-asks~="${askId}"]`))
    const button = buttons.find((each) => each.checkVisibility({ visibilityProperty: true }))
    if (button) button.focus()
    else if (framesLeft > 1) focusMoveButton(askId, framesLeft - 1)
  })
}
