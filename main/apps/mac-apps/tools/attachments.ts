import { constants } from 'node:fs'
import { copyFile, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'

/**
 * Copies of the files that Mail attaches. It reads them on its own time, long after the call for which they were handed over; macOS clears
 * the folder for temporary files by itself. On a Mac's disk a copy shares the file's room.
 */
export const keepForLater = (files: readonly string[]): Promise<string[]> =>
  Promise.all(
    files.map(async (file) => {
      // Two files of one name each keep it.
      const copy = path.join(await mkdtemp(path.join(tmpdir(), 'tesselwick-mail-')), path.basename(file))
      await copyFile(file, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
      return copy
    }),
  )
