import type { Guests } from '@tesselwick/desktop/types/guests.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { z } from 'zod'
import type { OperatingSystem } from '../../../src/shared/os-conventions.ts'
import { chordsOfGuests, isChordId } from '../../../src/shared/window-chords.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import type { RunChord } from './run-chords.ts'

const PressedSchema = z.object({ chord: z.string().refine(isChordId), isRepeat: z.boolean() })

/**
 * Runs the chords that windows recognize in raw key events, before their pages see them. The window decides which key is which chord,
 * because only it can keep a key from its page. Called once, before there is any window.
 */
export function bindAppWindowChords(
  bridge: Pick<WindowBridge, 'hear' | 'provide' | 'tell'>,
  services: { run: RunChord; isSetupUp: () => boolean },
) {
  bridge.provide('isSetupUp', services.isSetupUp)
  bridge.hear('chord', (value, { window }) => {
    const { chord, isRepeat } = PressedSchema.parse(value)
    void window.answerChord(async () => {
      // Holding the keys down closes only one tab.
      if (!(isRepeat && chord === 'closeTab')) await services.run(chord, window)
    })
  })
  return { setupChanged: () => bridge.tell('setup-up', services.isSetupUp()) }
}

/** When a guest has the keyboard, the window doesn't see the app's chords. The guest reports them by these names instead. */
export function createGuestChords(os: OperatingSystem, run: RunChord) {
  const [first, unused] = [chordsOfGuests(os, 'app'), chordsOfGuests(os, 'browser')]
  return {
    /** Call this for each browser that starts. */
    claimFrom: (guests: Pick<Guests, 'setChords'>): void => guests.setChords(Array.from(first.keys()), Array.from(unused.keys())),
    /** Handles a guest's "chord" event. Settles once the command is done. */
    async pressed(name: string, window: AppWindow): Promise<void> {
      const chord = first.get(name) ?? unused.get(name)
      if (chord) await run(chord, window)
    },
  }
}
