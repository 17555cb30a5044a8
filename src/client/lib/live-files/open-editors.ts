import { relativeHostPath } from '../../../shared/host-path.ts'

/** An open file that a person edits while others may write it. */
export type LiveSession = {
  /** Takes in the file as it is on disk. */
  pull: (options?: PullOptions) => Promise<void>
  /** Saves now what is not saved yet. */
  flush: () => Promise<void>
  /** Saves, and ends the editor. */
  destroy: () => Promise<void>
}
type PullOptions = {
  /** The person chose what is on disk now, so nothing that it takes away from the text is put back. */
  isChosen?: boolean
}

/** Things by the path of the file that they belong to. */
function createPathRegistry<Entry>() {
  const entries = new Map<string, Set<Entry>>()
  return {
    of: (hostPath: string): Entry[] => Array.from(entries.get(hostPath) ?? []),
    /** Also of what lies in it. */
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
const flushes = createPathRegistry<LiveSession['flush']>()

/** Lets others have an open file's edits saved. Answers what takes the entry away. */
export const registerFileFlush = flushes.enter
export const registerFilePull = pulls.enter

/** Saves what is typed into a file, or into those of a folder, wherever in this window it is open. For those who are about to read, move or send it. */
export async function flushOpenFile(hostPath: string): Promise<void> {
  await Promise.all(flushes.under(hostPath).map((flush) => flush()))
}

/** Has every editor that is open on a file show what was just put there. Settles once they do. */
export async function takeInFileWrites(hostPath: string): Promise<void> {
  await Promise.all(pulls.of(hostPath).map((pull) => pull({ isChosen: true })))
}
