import { rmSync } from 'node:fs'
import path from 'node:path'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { readFiles } from './entries.ts'

/** Matches the temporary name of a file that is being written. It contains the file's name and the id of the writing process. */
const UNFINISHED = /^\.~.+\.(\d+)\.\w*tmp$/s

/** Removes unfinished files in the folder whose process has ended. Those of running processes stay. */
export function removeUnfinishedWrites(folder: string): void {
  for (const name of readFiles(folder)) {
    const pid = Number(UNFINISHED.exec(name)?.[1])
    if (pid && !isProcessAlive(pid)) rmSync(path.join(folder, name), { force: true })
  }
}
