/*
 * Undoes journalled changes on the real disk, so that a folder can be compared with its earlier
 * state. It walks the list backwards and acts on a place mostly after checking that the expected
 * thing is there. Things that had to be created again are tracked in a map from old to new
 * numbers, which lets still earlier changes recognise them.
 */
import { copyFileSync, lstatSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync, symlinkSync, chmodSync } from 'node:fs'
import type { Change } from '../journal.ts'
import { idIn } from '../originals.ts'

/** Takes back everything in a journal, the last change first. Files that somebody else has put there stay. */
export function takeBack(changes: readonly Change[]): void {
  const look = (place: string) => lstatSync(place, { bigint: true, throwIfNoEntry: false })
  const idAt = (place: string) => {
    const is = look(place)
    return is && idIn(is)
  }
  /** What was removed comes back under another number. */
  const renewed = new Map<string, string | undefined>()
  // Accepts the noted number or the one the thing got when it came back, so a file that was
  // changed and then removed can still have its change undone.
  const isSame = (place: string, id: string) => {
    const is = idAt(place)
    return is !== undefined && [id, renewed.get(id)].includes(is)
  }
  for (const change of changes.toReversed()) {
    if ('made' in change) {
      if (!look(change.made)?.isDirectory()) rmSync(change.made, { force: true })
      else
        try {
          rmdirSync(change.made)
        } catch {
          // Somebody else saved something there.
          renewed.set(change.made, 'stays')
        }
    } else if ('changed' in change) {
      const { copy, id, mode } = change.original
      if (copy === undefined || !isSame(change.changed, id) || !lstatSync(copy, { throwIfNoEntry: false })) continue
      // Writing into the existing file keeps its number, so nothing has to be entered in renewed.
      copyFileSync(copy, change.changed)
      // The mask drops the file type: 0o100644 becomes 0o644.
      chmodSync(change.changed, mode & 0o7777)
    } else if ('moved' in change) {
      const { id, moved, to } = change
      if (!isSame(to, id)) continue
      // Paths are keys here only for made folders that could not be removed. If a was moved to b
      // and a new a has to stay, the entries of b go into it one by one.
      if (!renewed.has(moved)) {
        if (!look(moved)) renameSync(to, moved)
        continue
      }
      for (const name of readdirSync(to)) if (!look(`${moved}/${name}`)) renameSync(`${to}/${name}`, `${moved}/${name}`)
      rmdirSync(to)
      renewed.set(id, idAt(moved))
    } else if ('removed' in change) {
      const { isFolder, link, original, removed } = change
      if (look(removed)) {
        // Others have saved something in the folder that took its place.
        if (isFolder) chmodSync(removed, original.mode & 0o7777)
        continue
      }
      if (link !== undefined) symlinkSync(link, removed)
      else if (isFolder) mkdirSync(removed)
      else copyFileSync(original.copy!, removed)
      // chmod follows a symbolic link and would change its target instead.
      if (link === undefined) chmodSync(removed, original.mode & 0o7777)
      renewed.set(original.id, idAt(removed))
    } else if ('permissions' in change && look(change.permissions)) chmodSync(change.permissions, change.mode & 0o7777)
  }
}
