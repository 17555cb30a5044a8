import { rmSync } from 'node:fs'
import path from 'node:path'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { readFiles } from './entries.ts'

/** How a file's next text is named until it is whole: after the file, and the process that writes it. */
const UNFINISHED = /^\.~.+\.(\d+)\.\w*tmp$/s

/** Removes what processes that have ended were writing in the folder. What one that runs is writing stays. */
export function removeUnfinishedWrites(folder: string): void {
  for (const name of readFiles(folder)) {
    const pid = Number(UNFINISHED.exec(name)?.[1])
    if (pid && !isProcessAlive(pid)) rmSync(path.join(folder, name), { force: true })
  }
}
