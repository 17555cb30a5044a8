import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { entriesAt } from '../permissions/places/host-paths.ts'
import { isDraftFileName } from './draft-file.ts'

/** Whether a file has a name that browsers and sync services give to files which they are still bringing. */
export const isArrivingName = (name: string): boolean => /^[.~]/.test(name) || /\.(part|partial|crdownload|tmp|icloud)$/i.test(name)

/** `state` changes with everything that lies in a draft's folder, except for the draft itself and for files that are still being brought. */
export type Arrivals = { isArriving: boolean; state: string }

export async function readArrivals(dir: string): Promise<Arrivals> {
  const files = (await filesBelow(dir)).filter((file) => path.dirname(file) !== dir || !isDraftFileName(path.basename(file)))
  const here = files.filter((file) => !isArrivingName(path.basename(file)))
  const stamps = await Promise.all(here.map(stampOf))
  return { isArriving: here.length < files.length, state: stamps.toSorted().join('\n') }
}

/** Whatever is gone, or is just being changed by a sync service, is read again. */
async function filesBelow(dir: string): Promise<string[]> {
  const found = (await entriesAt(dir)).map(async (entry) => {
    const place = path.join(dir, entry.name)
    if (entry.isDirectory()) return filesBelow(place)
    return isFileManagerRecord(entry.name) ? [] : [place]
  })
  return (await Promise.all(found)).flat()
}

async function stampOf(file: string): Promise<string> {
  const found = await stat(file).catch(() => undefined)
  return JSON.stringify([file, found?.size, found?.mtimeMs])
}
