import { randomUUID } from 'node:crypto'
import { rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { copyToNewFile } from './copy-file.ts'
import { atPlaceWithin, placeBeside, type Place } from './held-folder.ts'
import { openFileAt } from './judged-file.ts'
import { codeOf } from './own-file.ts'

/**
 * Moves a file from the app's own data to a place, where it appears in one step, even from another disk. It replaces the file there. Moving
 * keeps the mark that the system puts on downloads.
 */
export async function moveOwnFile(from: string, to: Place): Promise<void> {
  try {
    await rename(from, to.at)
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error
    // What is there now stays if the disk has no room.
    const beside = placeBeside(to, `.${randomUUID()}.part`)
    await atPlaceWithin(path.dirname(from), from, async (source) => {
      await using file = await openFileAt(source)
      await copyToNewFile(file, beside)
    })
    await rename(beside.at, to.at).catch(async (failure: unknown) => {
      await rm(beside.at, { force: true })
      throw failure
    })
    await rm(from, { force: true })
  }
}
