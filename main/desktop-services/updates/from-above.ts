import type { FadingWindow } from './farewell.ts'
import type { InstallerServices } from './installer.ts'
import type { NoteRequest } from './release-port.ts'

/** What the updater needs of the app around it. */
export type UpdatesServices = InstallerServices & {
  runningVersion: string
  flavor: 'release' | 'local' | 'preview'
  /** Files that ship with the app. */
  resourcesDir: string
  /** The main process's own file. */
  ownFile: string
  /** The release channel that the person chose. */
  channel: () => string | undefined
  /** Asks the person where work is running. */
  mayQuit: () => Promise<boolean>
  withdrawQuit: () => void
  windows: () => readonly FadingWindow[]
  /** The feed was asked just now. */
  noteChecked: () => void
  noteRequest: NoteRequest
  /** What this computer remembers of the restarts that the app made by itself. */
  automaticRestarts: {
    attempts: (to: string) => number
    lastAt: () => number | undefined
    record: (install: { inView: boolean; now: number; to: string; view: 'front' | 'hidden' | 'minimized' }) => void
    /** The restart did not come about. */
    forget: () => void
  }
  /** Whether agents or commands are at work. */
  work: () => Promise<'idle' | 'busy' | 'unknown'>
  windowStates: () => Promise<{ focused: boolean; fullScreen: boolean; shown: boolean; open: number }>
  /** How long the person has not touched the computer. */
  awayMs: () => Promise<number>
}
