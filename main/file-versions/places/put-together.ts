import { lstatSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { copyOwnFile, giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { chmodSync, linkSync, mkdirSync, symlinkSync } from '../../base/files/own-data.ts'
import type { Was } from '../noted-versions.ts'

export type Removed = { to: string; was: Was }

/** Puts something that was removed together again at a place of the app's own, from the originals of all that lay in it, outer folders first. */
export async function putTogether(thing: readonly Removed[], at: string): Promise<void> {
  const placeOf = ({ to }: Removed) => at + to.slice(thing[0].to.length)
  for (const [index, each] of thing.entries()) {
    if (index % AT_ONCE === AT_ONCE - 1) await nextTurn()
    const [{ copy, isFolder, link, written }, place] = [each.was, placeOf(each)]
    if (link !== undefined) symlinkSync(link, place)
    else if (isFolder) mkdirSync(place, { mode: 0o700 })
    else if (copy !== undefined) {
      // If the file still has another name, whoever writes there would change this one, too.
      if (lstatSync(copy).nlink > 1) await copyOwnFile(copy, place)
      else await linkOrCopy(copy, place)
      if (written !== undefined) giveTime(place, written)
    }
  }
  // A folder can be closed to whoever writes in it, and the outermost one then couldn't be moved.
  for (const each of thing.toReversed()) {
    const { isFolder, link, mode } = each.was
    const wanted = (isFolder && each === thing[0] ? mode | 0o200 : mode) & 0o7777
    const now = link === undefined ? lstatSync(placeOf(each), { throwIfNoEntry: false }) : undefined
    if (now && (now.mode & 0o7777) !== wanted) chmodSync(placeOf(each), wanted)
  }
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
