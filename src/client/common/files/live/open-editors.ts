import { relativeHostPath } from '../../../../shared/host-path.ts'

/** An open file that a person edits while others may write it. */
export type LiveSession = {
  /** Updates the editor to the file on disk. */
  pull: (options?: PullOptions) => Promise<void>
  /** Saves all unsaved changes now. */
  flush: () => Promise<void>
  /** Saves, and closes the editor. */
  destroy: () => Promise<void>
}
type PullOptions = {
  /** The person chose the version on disk, so don't restore any text that it removes. */
  isChosen?: boolean
}

/** Keeps entries by the path of their file. */
function createPathRegistry<Entry>() {
  const entries = new Map<string, Set<Entry>>()
  return {
    of: (hostPath: string): Entry[] => Array.from(entries.get(hostPath) ?? []),
    /** Also returns the entries of files in a folder. */
    under: (hostPath: string): Entry[] =>
      Array.from(entries).flatMap(([path, own]) => (relativeHostPath(hostPath, path) === undefined ? [] : Array.from(own))),
    enter: (hostPath: string, entry: Entry): (() => void) => {
      const atPath = entries.get(hostPath) ?? new Set()
      entries.set(hostPath, atPath.add(entry))
      return () => {
        atPath.delete(entry)
        if (!atPath.size && entries.get(hostPath) === atPath) entries.delete(hostPath)
      }
    },
  }
}

const pulls = createPathRegistry<LiveSession['pull']>()
const flushes = createPathRegistry<() => Promise<unknown>>()

const lastSaved = createPathRegistry<Promise<void>>()

/** Registers the last save of an editor that is closing. */
export function noteLastSave(hostPath: string, save: Promise<void>): void {
  const forget = lastSaved.enter(hostPath, save)
  void save.finally(forget)
}
/** Settles when the file has what editors that have just closed could save. */
export async function lastSaves(hostPath: string): Promise<void> {
  await Promise.allSettled(lastSaved.of(hostPath))
}

/** Registers a function that saves an open file's edits. Returns a function that removes it. */
export const registerFileFlush = flushes.enter
export const registerFilePull = pulls.enter

/** Saves the edits to a file, or to all files in a folder, in all editors of this window. Call this before you read, move or send it. */
export async function flushOpenFile(hostPath: string): Promise<void> {
  await Promise.all(flushes.under(hostPath).map((flush) => flush()))
}

/** Updates all editors of a file to the version that was just written. Settles once they show it. */
export async function takeInFileWrites(hostPath: string): Promise<void> {
  await Promise.all(pulls.of(hostPath).map((pull) => pull({ isChosen: true })))
}
