import { joinHostPath, relativeHostPath } from '../../../../shared/host-path.ts'

// What this window knows of files that move while they are open here.

/** A file or folder that was renamed or moved. */
export type Moved = { from: string; to: string }
export type Caret = {
  anchor: number
  head: number
  /** Where in the window the person clicked before the text was drawn. The caret belongs there instead. */
  clicked?: { x: number; y: number }
  /** Text typed before the caret that the file doesn't have yet, such as spaces that its format doesn't keep at the end of a line. */
  typed?: string
  /** Called once the text has the caret. */
  onTaken?: () => void
}

const followers = new Set<(moved: Moved) => void>()

/** Calls `follower` for everything that moves until the returned function is called. */
export function followMovedFiles(follower: (moved: Moved) => void): () => void {
  followers.add(follower)
  return () => void followers.delete(follower)
}

/** Makes open editors read and save a file at its new place. Telling the same move twice changes nothing. */
export const tellMoved = (moved: Moved): void => Array.from(followers).forEach((follower) => follower(moved))

/** Returns the new path of something that has moved, alone or with its folder. */
export function pathAfter({ from, to }: Moved, hostPath: string): string | undefined {
  const below = relativeHostPath(from, hostPath)
  return below === undefined ? undefined : joinHostPath(to, below)
}

/** Functions that return the caret of an open editor, by file. They return undefined while the editor doesn't have the focus. */
const carets = new Map<string, () => Caret | undefined>()
/** Carets that wait until their file is open again. */
export const carried = new Map<string, Caret>()

/** Whether the person is writing in the file, or in a file of the folder. */
export const isWritingIn = ({ from }: Moved): boolean =>
  carets.entries().some(([hostPath, caretNow]) => relativeHostPath(from, hostPath) !== undefined && caretNow() !== undefined)

/** Call this before opening files under their new paths, so that the caret is kept. */
export function carryCaret(moved: Moved): void {
  // The file may move again before it is open.
  for (const [hostPath, caret] of Array.from(carried)) {
    const now = pathAfter(moved, hostPath)
    if (now !== undefined) carried.delete(hostPath)
    if (now !== undefined) carried.set(now, caret)
  }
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
