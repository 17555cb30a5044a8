import { joinHostPath, relativeHostPath } from '../../../shared/host-path.ts'

// Folders that another program gives another name while files in them are open here.

type Moved = { from: string; to: string }
type Caret = { anchor: number; head: number }

/** The latest first. */
let folders: readonly Moved[] = []
const MOST_FOLDERS = 20

/** The carets of editors that are open, by their file: each answers nothing while its editor is without the keyboard. */
const carets = new Map<string, () => Caret | undefined>()
/** Those that wait for their file to be open again. */
const carried = new Map<string, Caret>()

const pathAfter = ({ from, to }: Moved, hostPath: string): string | undefined => {
  const below = relativeHostPath(from, hostPath)
  return below === undefined ? undefined : joinHostPath(to, below)
}

/** Where a file is now that an editor has open by a path at which it is no more. */
export function movedPathOf(hostPath: string): string | undefined {
  for (const moved of folders) {
    const now = pathAfter(moved, hostPath)
    if (now !== undefined) return now
  }
  return undefined
}

/** Has open editors save into the folder under its new name. */
export const noteMovedFolder = (moved: Moved): void => void (folders = [moved, ...folders].slice(0, MOST_FOLDERS))

/** Before files are opened by their new paths: the caret comes along. Answers whether there is one. */
export function carryCaret(moved: Moved): boolean {
  let isWriting = false
  for (const [hostPath, caretNow] of carets) {
    const [caret, now] = [caretNow(), pathAfter(moved, hostPath)]
    if (!caret || now === undefined) continue
    isWriting = true
    carried.set(now, caret)
  }
  return isWriting
}

/** Tells where the person writes in an open file. Answers what takes that away. */
export function registerCaret(hostPath: string, caretNow: () => Caret | undefined): () => void {
  carets.set(hostPath, caretNow)
  return () => {
    if (carets.get(hostPath) === caretNow) carets.delete(hostPath)
  }
}

/** For an editor that begins: where the person was writing in its file a moment ago. */
export function takeCaret(hostPath: string): Caret | undefined {
  const caret = carried.get(hostPath)
  carried.delete(hostPath)
  return caret
}
