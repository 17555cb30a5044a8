import { readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { mergeEntrySync } from './move-entries.ts'

/** How the names begin under which a moved workspace's old folder keeps what was copied to another disk. */
const ASIDE_PREFIX = `${PRIVATE_FOLDER_NAME}.moved-`
export const asideIn = (folder: string, time: number): string => path.join(folder, `${ASIDE_PREFIX}${time}`)

type Moving = {
  done: string[]
  from: string
  to: string
  /** Takes what can only be copied, once it was. */
  aside?: string
}

/** Brings all that lies beside a workspace's data folder to its new folder. What is there already stays, and its namesake in the old one. */
export function moveTheRest({ aside, done, from, to }: Moving): void {
  for (const name of namesIn(from)) {
    if (name === PRIVATE_FOLDER_NAME || name.startsWith(ASIDE_PREFIX)) continue
    const source = path.join(from, name)
    if (isFileManagerRecord(name)) rmSync(source, { force: true })
    else
      mergeEntrySync({
        source,
        target: path.join(to, name),
        aside: path.join(aside ?? asideIn(from, Date.now()), name),
        onTaken: (left, taken) => done.push(`left ${left}: ${taken} is already there`),
      })
  }
}

function namesIn(folder: string) {
  try {
    return readdirSync(folder)
  } catch {
    // It went, or can't be read: there is nothing to bring.
    return []
  }
}
