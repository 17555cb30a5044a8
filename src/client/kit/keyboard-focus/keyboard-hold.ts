import { holdTyping, insertHeldTyping, passHeldTyping } from '@tesselwick/desktop/page/hold-typing.ts'
import { COMPOSER, isTextAwaited, typeInOpened } from './lead-letters.ts'
import { LETTERS_WAIT_MS } from './screen-home.ts'

// Set while the person moves through the chat list with the arrow keys. Chats opened that way leave the focus in the list.
let isHeld = false

export function keepKeyboardInList(): void {
  if (isHeld) return
  isHeld = true
  // Any click ends this.
  document.addEventListener('pointerdown', letGoOfList, { capture: true, once: true })
}

export function letGoOfList(): void {
  isHeld = false
  document.removeEventListener('pointerdown', letGoOfList, { capture: true })
}

/** Whether a chat that opens must leave the focus in the list. */
export const isKeyboardInList = (): boolean => isHeld

/** How many frames to wait for the composer of an opened chat. */
const DRAW_WAIT_FRAMES = 60
const TEXT_WAIT_FRAMES = 180

/**
 * Captures what the person types until `focusComposerWhenDrawn` has focused the composer that they have opened, and inserts it there. No other
 * text gets it, such as the file that the message is about. Returns a function that ends it.
 */
export const holdForComposer = (): (() => void) => holdTyping({ isFor: () => false, isPatient: true })

/** The same for a dialog that the person has just opened, and that takes the focus into a text field. */
export const holdForDialog = (): (() => void) =>
  holdTyping({
    isFor: (field) => field.closest('[role=dialog]:not([data-compose-window])') !== null,
    isPatient: true,
    withinMs: LETTERS_WAIT_MS,
  })

/**
 * Captures what the person types after they have chosen something to open, for as long as it isn't clear what gets the focus. The function
 * that this returns ends it. Holding again continues it.
 */
export const holdUntilFocused = (): (() => void) => holdTyping({ isFor: () => false, isPatient: true, onLeft: typeInOpened })

/** Gives these keys to somebody who knows what opens. Returns a function that ends the hold. */
export const passUntilFocused = (keep: (event: KeyboardEvent) => boolean): (() => void) => passHeldTyping(typeInOpened, keep)

/** Ends this as soon as what has the focus can take the letters. The first file of a kind takes longest. */
export function letGoOnceReady(letGo: () => void, framesLeft: number = TEXT_WAIT_FRAMES): void {
  requestAnimationFrame(() => (isTextAwaited() && framesLeft > 1 ? letGoOnceReady(letGo, framesLeft - 1) : letGo()))
}

type Focusing = {
  framesLeft?: number
  onFocused?: (words: HTMLElement) => void
  /** Ends the wait. */
  signal?: AbortSignal
  /** The screen that contains the composer. */ screen?: string
}

/** Focuses the composer of the current chat as soon as it is drawn. */
export function focusComposerWhenDrawn(focusing: Focusing = {}): void {
  const { framesLeft = DRAW_WAIT_FRAMES, onFocused, screen = '[data-app-tab-active]', signal } = focusing
  requestAnimationFrame(() => {
    if (signal?.aborted) return
    const home = document.querySelector<HTMLElement>(`${screen} ${COMPOSER}`)
    const words = home?.isContentEditable ? home : home?.querySelector<HTMLElement>('[contenteditable="true"], textarea')
    if (words?.checkVisibility()) {
      words.focus()
      onFocused?.(words)
      insertHeldTyping()
    } else if (framesLeft > 1) focusComposerWhenDrawn({ ...focusing, framesLeft: framesLeft - 1 })
  })
}
