import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { downloadsFolder } from '@tesselwick/desktop/system/downloads-folder.ts'
import type { DownloadPlace } from '@tesselwick/desktop/types/partitions.ts'
import { placeBeside } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { moveOwnFile } from '@tesselwick/workspace/lib/files/move-own-file.ts'
import { availableFilename } from '../../base/files/available-filename.ts'
import { atPersonsPlace, makePersonsFolder } from '../../permissions/places/persons-place.ts'

/**
 * Where a download goes once it is complete. Whatever somebody else has put there since stays, and the file gets another name. If a file held
 * its name in a folder that is gone, takes nothing now or was swapped for a link, it goes to the person's own folder.
 */
export async function downloadPlace(at: string, ownFolder: () => Promise<string> = downloadsFolder): Promise<DownloadPlace> {
  const before = await versionAt(at)
  return {
    path: at,
    async put(finished) {
      try {
        return await putAt(at, finished, before)
      } catch (error) {
        if (before === undefined) throw error
        const own = await freePlaceIn(await ownFolder(), path.basename(at))
        return putAt(own, finished, EMPTY)
      }
    },
  }
}

/** Returns a free path in the person's folder, and holds its name with an empty file. */
export async function freePlaceIn(folder: string, name: string): Promise<string> {
  await makePersonsFolder(folder)
  return path.join(folder, await atPersonsPlace(path.join(folder, name), ({ folder: held }) => availableFilename(held.at(''), name)))
}

/** For a file that one of the app's own windows saves. */
export const placeForPerson = async (name: string): Promise<DownloadPlace> =>
  downloadPlace(await freePlaceIn(await downloadsFolder(), name))

const putAt = (at: string, finished: string, before: string | undefined): Promise<string> =>
  atPersonsPlace(at, async (place) => {
    const now = await versionAt(place.at)
    const isFree = now === undefined || now === before || now === EMPTY
    const to = isFree ? place : placeBeside(place, await availableFilename(place.folder.at(''), place.name))
    await moveOwnFile(finished, to)
    return path.join(path.dirname(at), to.name)
  })

/** An empty file, whichever it is: it only holds the name. */
const EMPTY = 'empty'

/** Tells whether a path still has the same file with the same content; undefined if nothing is there. */
const versionAt = (at: string): Promise<string | undefined> =>
  lstat(at).then(
    (found) => (found.isFile() && found.size === 0 ? EMPTY : [found.ino, found.size, found.mtimeMs].join()),
    () => undefined,
  )
