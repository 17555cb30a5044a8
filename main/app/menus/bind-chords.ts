import type { Guests } from '@tesselwick/desktop/types/guests.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { z } from 'zod'
import type { OperatingSystem } from '../../../src/shared/os-conventions.ts'
import { chordsOfGuests, isChordId } from '../../../src/shared/window-chords.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import type { RunChord } from './run-chords.ts'

const PressedSchema = z.object({ chord: z.string().refine(isChordId), isRepeat: z.boolean() })

/**
 * Runs the chords that windows take from their raw key events, ahead of their pages. Which key means which chord is decided in the
 * window, which alone can keep a key from its page. Called once, before there is any window.
 */
export function bindAppWindowChords(
  bridge: Pick<WindowBridge, 'hear' | 'provide' | 'tell'>,
  services: { run: RunChord; isSetupUp: () => boolean },
) {
  bridge.provide('isSetupUp', services.isSetupUp)
  bridge.hear('chord', (value, { window }) => {
    const { chord, isRepeat } = PressedSchema.parse(value)
    void window.answerChord(async () => {
      // Holding the keys closes one tab.
      if (!(isRepeat && chord === 'closeTab')) await services.run(chord, window)
    })
  })
  return { setupChanged: () => bridge.tell('setup-up', services.isSetupUp()) }
}

/** A page of the web that has the keyboard keeps the app's chords from the window, and reports them by these names. */
export function createGuestChords(os: OperatingSystem, run: RunChord) {
  const chords = chordsOfGuests(os)
  return {
    /** To be called for each browser that starts. */
    claimFrom: (guests: Pick<Guests, 'setChords'>): void => guests.setChords(Array.from(chords.keys())),
    /** For a guest's event "chord"; settles once the app has done what it means. */
    async pressed(name: string, window: AppWindow): Promise<void> {
      const chord = chords.get(name)
      if (chord) await run(chord, window)
    },
  }
}
