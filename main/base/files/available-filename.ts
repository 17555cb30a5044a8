import { open } from 'node:fs/promises'
import path from 'node:path'
import { fittingName } from './fitting-name.ts'

/**
 * Returns the first free name in a folder: the wanted one, "name-2.pdf" and so on. Creates an empty file under that name, so that no other
 * download can take it. Rejects if the folder can't be written.
 */
export async function availableFilename(folder: string, wanted: string): Promise<string> {
  const { ext, name: stem } = path.parse(wanted)
  for (let number = 1; ; number++) {
    const name = fittingName(stem, (fitting) => `${fitting}${number === 1 ? '' : `-${number}`}${ext}`)
    try {
      await (await open(path.join(folder, name), 'wx')).close()
      return name
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}
