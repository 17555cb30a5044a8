import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { isDraftFileName } from './draft-file.ts'

/** Whether a file has a name that browsers and sync services give to files which they are still bringing. */
export const isArrivingName = (name: string): boolean => /^[.~]/.test(name) || /\.(part|partial|crdownload|tmp|icloud)$/i.test(name)

/** `state` changes with everything that lies in a draft's folder, except for the draft itself and for files that are still being brought. */
export type Arrivals = { isArriving: boolean; state: string }

export async function readArrivals(dir: string): Promise<Arrivals> {
  const files = (await filesBelow(dir)).filter(({ name, parentPath }) => parentPath !== dir || !isDraftFileName(name))
  const here = files.filter(({ name }) => !isArrivingName(name))
  const stamps = await Promise.all(here.map(({ name, parentPath }) => stampOf(path.join(parentPath, name))))
  return { isArriving: here.length < files.length, state: stamps.toSorted().join('\n') }
}

async function filesBelow(dir: string): Promise<Dirent[]> {
  try {
    return (await readdir(dir, { recursive: true, withFileTypes: true })).filter(
      (entry) => !entry.isDirectory() && !isFileManagerRecord(entry.name),
    )
  } catch {
    // The folder is gone, or a sync service is changing it. It is read again.
    return []
  }
}

async function stampOf(file: string): Promise<string> {
  const found = await stat(file).catch(() => undefined)
  return JSON.stringify([file, found?.size, found?.mtimeMs])
}
