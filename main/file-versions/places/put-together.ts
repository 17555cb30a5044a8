import { lstatSync } from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { copyOwnFile, giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { chmodSync, linkSync, mkdirSync, symlinkSync } from '../../base/files/own-data.ts'
import { type Entry, type FoldedChanges, wasOf } from '../fold-changes.ts'

/**
 * Puts something that was removed together again at a place of the app's own, with all that lay in it. Returns the originals that it was made
 * from. They stay until somebody has noted where it is now.
 */
export async function putTogether(folded: FoldedChanges, removed: Entry, at: string): Promise<string[]> {
  const originals: string[] = []
  let count = 0
  const put = async (entry: Entry, place: string) => {
    if (++count % AT_ONCE === 0) await nextTurn()
    const { copy, isFolder, link, mode, written } = wasOf(entry) ?? { mode: 0 }
    if (link !== undefined) return symlinkSync(link, place)
    if (isFolder) {
      mkdirSync(place, { mode: 0o700 })
      for (const inside of folded.removedIn(entry)) await put(inside, path.join(place, inside.found.name))
    } else {
      // No copy could be kept of it.
      const stats = copy === undefined ? undefined : lstatSync(copy, { throwIfNoEntry: false })
      if (copy === undefined || !stats) return
      // If the file still has another name, whoever writes there would change this one, too.
      if (stats.nlink > 1) await copyOwnFile(copy, place)
      else await linkOrCopy(copy, place)
      originals.push(copy)
    }
    if (((lstatSync(place).mode ^ mode) & 0o7777) !== 0) chmodSync(place, mode & 0o7777)
    if (written !== undefined) giveTime(place, written)
  }
  await put(removed, at)
  return originals
}
/** Some of what was removed from another disk may have been copied to this one. */
async function linkOrCopy(copy: string, place: string) {
  try {
    linkSync(copy, place)
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error
    await copyOwnFile(copy, place)
  }
}

/** So many take some milliseconds. */
const AT_ONCE = 100
