import type { KeyPress } from '../src/shared/accelerators.ts'
import { osOf } from '../src/shared/os-conventions.ts'
import { chordAfterPage, chordBeforePage, type ChordId, type KeyboardState } from '../src/shared/window-chords.ts'

/** The parts of the page's window that keys need. */
export type KeyTarget = {
  addEventListener(name: 'keydown', listener: (event: KeyboardEvent) => void, isFirst: boolean): void
}

type ChordServices = {
  platform: string
  isSetupUp: boolean
  /** Whether to hold a chord back because letters pressed before it are still kept. It is then pressed again after them. */
  waits: (event: KeyboardEvent) => boolean
  press: (pressed: { chord: ChordId; isRepeat: boolean }) => void
}

/**
 * Takes the app's chords from the window's key events. This runs before any script of the page, so it gets each key first. Keys that the
 * page leaves unused reach the second listener, which does the work of a menu's accelerators.
 */
export function takeWindowChords(keys: KeyTarget, { platform, isSetupUp, waits, press }: ChordServices) {
  const state: KeyboardState = { os: osOf(platform), isSetupUp, isInCodeEditor: false }
  const answer = (chordOf: (press: KeyPress, state: KeyboardState) => ChordId | undefined) => (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing || waits(event)) return
    const { key, code, keyCode, altKey: alt, ctrlKey: control, metaKey: meta, shiftKey: shift } = event
    const chord = chordOf({ key, code, keyCode, alt, control, meta, shift }, state)
    if (!chord) return
    // So the browser also takes back its own zoom of the window, which it keeps for good. Nothing else in the app could.
    if (chord !== 'actualSize') event.preventDefault()
    event.stopImmediatePropagation()
    press({ chord, isRepeat: event.repeat })
  }
  keys.addEventListener('keydown', answer(chordBeforePage), true)
  keys.addEventListener('keydown', answer(chordAfterPage), false)
  return {
    setSetupUp(next: boolean) {
      state.isSetupUp = next
    },
    setInCodeEditor(next: boolean) {
      state.isInCodeEditor = next
    },
  }
}
