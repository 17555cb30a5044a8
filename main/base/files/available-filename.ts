import { open } from 'node:fs/promises'
import path from 'node:path'
import { fittingName } from './fitting-name.ts'

/**
 * The first free name in a folder: the wanted one, "name-2.pdf" and so on. An empty file holds it from now on, so that no other download
 * that begins meanwhile finds it free. Rejects where the folder takes no file.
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
