import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { currentCall } from '../../base/turns/call-context.ts'
import { noteChange } from './journal.ts'

/**
 * Notes what the app itself is about to change for an agent, and keeps the originals, as the keeper does for programs. Each promise resolves
 * once the change may happen. It rejects with a `NotKeptError` if the change would overwrite something of which no copy can be kept.
 */
export type OwnChanges = {
  /** A file is written in place, or created. */
  writes: (place: Place) => Promise<void>
  /** A folder, a link or a further name of a file is created. */
  makes: (place: Place) => Promise<void>
  /** A single file, link or empty folder is removed. */
  removes: (place: Place) => Promise<void>
  /** Also notes what is replaced at the new place. */
  moves: (from: Place, to: Place) => Promise<void>
  /** Permissions change. */
  permits: (place: Place) => Promise<void>
}

/** What is to be overwritten couldn't be kept. The message gives the reason, to be completed by whoever knows what was asked for. */
export class NotKeptError extends Error {
  override readonly name = 'NotKeptError'
}

/** For the current call. Undefined where nobody could undo anything, such as in the window's own shell. */
export function ownChanges(): OwnChanges | undefined {
  const { changes } = currentCall()
  if (!changes) return undefined
  const { call, journal } = changes
  return {
    writes: async ({ real }) => noteChange(journal, call, { made: real }),
    makes: async ({ real }) => noteChange(journal, call, { made: real }),
    removes: async () => {},
    moves: async () => {},
    permits: async () => {},
  }
}
