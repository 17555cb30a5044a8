import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { mergeEntrySync } from './move-entries.ts'

/** In a moved workspace's old folder, the prefix for originals that were copied to another disk. */
const ASIDE_PREFIX = `${PRIVATE_FOLDER_NAME}.moved-`
export const asideFolderIn = (folder: string, time: number): string => path.join(folder, `${ASIDE_PREFIX}${time}`)

type Moving = {
  done: string[]
  from: string
  to: string
  /** Receives the originals of whatever had to be copied. */
  aside?: string
}

/**
 * Moves everything beside a workspace's data folder to its new folder. If a name is already taken there, both files stay where they are.
 */
export function moveTheRest({ aside, done, from, to }: Moving): void {
  for (const name of namesIn(from)) {
    if (name === PRIVATE_FOLDER_NAME || name.startsWith(ASIDE_PREFIX)) continue
    const source = path.join(from, name)
    if (isFileManagerRecord(name)) rmSync(source, { force: true })
    else
      mergeEntrySync({
        source,
        target: path.join(to, name),
        aside: path.join(aside ?? asideFolderIn(from, Date.now()), name),
        onTaken: (left, taken) => done.push(`left ${left}: ${taken} is already there`),
        onUnread: (left) => done.push(`left ${left}: it can’t be read`),
      })
  }
}

function namesIn(folder: string) {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
