// While the arrow keys walk the chat list, the chats they open leave the keyboard there.
let isHeld = false

export function keepKeyboardInList(): void {
  if (isHeld) return
  isHeld = true
  // Whoever presses anywhere has left the list's keys.
  document.addEventListener('pointerdown', letGoOfList, { capture: true, once: true })
}

export function letGoOfList(): void {
  isHeld = false
  document.removeEventListener('pointerdown', letGoOfList, { capture: true })
}

/** Whether a chat that comes up has to leave the keyboard in the list. */
export const isKeyboardInList = (): boolean => isHeld

/** How many frames a chat that was opened has to show its composer. */
const DRAW_WAIT_FRAMES = 60
const COMPOSER = '[data-keyboard-home="1"]'

type Focusing = { framesLeft?: number; onFocused?: (words: HTMLElement) => void; /** Where the composer stands. */ screen?: string }

/** Puts the keyboard into the composer of the chat that is up, once it is drawn. */
export function focusComposerWhenDrawn(focusing: Focusing = {}): void {
  const { framesLeft = DRAW_WAIT_FRAMES, onFocused, screen = '[data-app-tab-active]' } = focusing
  requestAnimationFrame(() => {
    const home = document.querySelector<HTMLElement>(`${screen} ${COMPOSER}`)
    const words = home?.isContentEditable ? home : home?.querySelector<HTMLElement>('[contenteditable="true"], textarea')
    if (words?.checkVisibility()) {
      words.focus()
      onFocused?.(words)
    } else if (framesLeft > 1) focusComposerWhenDrawn({ ...focusing, framesLeft: framesLeft - 1 })
  })
}
