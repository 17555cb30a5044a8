import { joinHostPath, relativeHostPath } from '../../../shared/host-path.ts'

// Handles folders that another program renames while files in them are open here.

type Moved = { from: string; to: string }
type Caret = { anchor: number; head: number }

/** The latest first. */
let folders: readonly Moved[] = []
const MOST_FOLDERS = 20

/** Functions that return the caret of an open editor, by file. They return undefined while the editor doesn't have the focus. */
const carets = new Map<string, () => Caret | undefined>()
/** Carets that wait until their file is open again. */
const carried = new Map<string, Caret>()

const pathAfter = ({ from, to }: Moved, hostPath: string): string | undefined => {
  const below = relativeHostPath(from, hostPath)
  return below === undefined ? undefined : joinHostPath(to, below)
}

/** Returns the new path of a file that an editor has open under its old one. */
export function movedPathOf(hostPath: string): string | undefined {
  for (const moved of folders) {
    const now = pathAfter(moved, hostPath)
    if (now !== undefined) return now
  }
  return undefined
}

/** Makes open editors save to the folder under its new name. */
export const noteMovedFolder = (moved: Moved): void => void (folders = [moved, ...folders].slice(0, MOST_FOLDERS))

/** Whether the person is writing in a file of the folder. */
export const isWritingIn = ({ from }: Moved): boolean =>
  carets.entries().some(([hostPath, caretNow]) => relativeHostPath(from, hostPath) !== undefined && caretNow() !== undefined)

/** Call this before opening files under their new paths, so that the caret is kept. */
export function carryCaret(moved: Moved): void {
  for (const [hostPath, caretNow] of carets) {
    const [caret, now] = [caretNow(), pathAfter(moved, hostPath)]
    if (caret && now !== undefined) carried.set(now, caret)
  }
}

/** Registers where the person is writing in an open file. Returns a function that removes this. */
export function registerCaret(hostPath: string, caretNow: () => Caret | undefined): () => void {
  carets.set(hostPath, caretNow)
  return () => {
    if (carets.get(hostPath) === caretNow) carets.delete(hostPath)
  }
}

/** Returns where the person was writing in a file a moment ago, for an editor that has just opened it. */
export function takeCaret(hostPath: string): Caret | undefined {
  const caret = carried.get(hostPath)
  carried.delete(hostPath)
  return caret
}
