import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { joinHostPath, relativeHostPath } from '../../../../shared/host-path.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../open/scroll-open-file.ts'

// What this window knows of files that move while they are open here.

/** A file or folder that was renamed or moved. */
export type Moved = { from: string; to: string }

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

/** Identifies the files that are open here. */
const keys = new Map<string, string>()

/** Identifies an open file for as long as it is open, wherever it is moved. So its view goes on, with all that the person does there. */
export function keyOfOpenFile(hostPath: string): string {
  const key = keys.get(hostPath) ?? crypto.randomUUID()
  keys.set(hostPath, key)
  return key
}
followMovedFiles((moved) => {
  for (const [hostPath, key] of Array.from(keys)) {
    const now = pathAfter(moved, hostPath)
    if (now === undefined) continue
    keys.delete(hostPath)
    // With another extension it needs another view, but not while the person writes in this one.
    if (extensionOf(now) === extensionOf(hostPath) || document.activeElement?.matches(OPEN_TEXT)) keys.set(now, key)
  }
})
const OPEN_TEXT = `[${FILE_SCROLLER_ATTRIBUTE}] [contenteditable=true]`
