import type { AtStake } from '../../../src/shared/at-stake-words.ts'
import type { FadingWindow } from './farewell.ts'
import type { InstallerServices } from './installer.ts'
import type { NoteRequest } from './release-port.ts'

/** What the updater needs from the rest of the app. */
export type UpdatesServices = InstallerServices & {
  runningVersion: string
  flavor: 'release' | 'local' | 'preview'
  /** Holds the files that ship with the app. */
  resourcesDir: string
  /** The main process's script file. */
  ownFile: string
  /** The release channel that the person chose. */
  channel: () => string | undefined
  /** Asks the person first if work is running. */
  mayQuit: () => Promise<boolean>
  withdrawQuit: () => void
  windows: () => readonly FadingWindow[]
  /** Called whenever the feed has been checked. */
  noteChecked: () => void
  noteRequest: NoteRequest
  /** Remembers the restarts that the app made by itself. */
  automaticRestarts: {
    attempts: (to: string) => number
    lastAt: () => number | undefined
    record: (install: { inView: boolean; now: number; to: string; view: 'front' | 'hidden' | 'minimized' }) => void
    /** Call if the restart didn't happen. */
    forget: () => void
  }
  /** What a restart would cut off now. */
  atStake: () => Promise<readonly AtStake[]>
  windowStates: () => Promise<{ focused: boolean; fullScreen: boolean; shown: boolean; open: number }>
  /** How long the person hasn't used the computer. */
  awayMs: () => Promise<number>
}
