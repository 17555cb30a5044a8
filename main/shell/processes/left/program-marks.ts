import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { mkdirSync, rmSync, writeFileSync } from '../../../base/files/own-data.ts'
import { currentCall } from '../../../base/turns/call-context.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'

// A program can leave its group, its session and its parent. After that, the system has no record of who started it. So each program gets a
// variable that all of its descendants inherit, and whose first value the system keeps. The sandbox's own first process has it too, even if
// a program inside changes its environment. On systems that don't show environments, notes on disk identify the programs.

/** The value is `<run of the app>/<session>/<journal>/<call>`. The last two are where its changes are noted, if somebody could undo them. */
export const PROGRAM_VARIABLE = 'TESSELWICK_PROGRAM'

const RUN_KEY = 'tesselwick-run'

/** The name of this run of the app. Call it before starting threads, so that they know the same name. */
export function runName(): string {
  const known = getEnvironmentData(RUN_KEY)
  if (typeof known === 'string') return known
  const made = randomUUID()
  setEnvironmentData(RUN_KEY, made)
  return made
}

export function programVariable() {
  const { changes, turn } = currentCall()
  const parts = [runName(), turn?.sessionId ?? '', ...(changes ? [changes.journal, changes.call] : [])]
  return { [PROGRAM_VARIABLE]: parts.join('/') }
}

/** Contains a folder for each run of the app, with the app's own mark and one for each running program. */
export const programNotesDir = (userDataDir: string): string => path.join(userDataDir, 'programs')
export const APP_NOTE = 'app'

let noted: string | undefined

/** Notes that a program was started. Call the returned function when it has ended. */
export function noteProgram(pid: number): () => void {
  const userDataDir = hasWorkspaceConfig() ? getWorkspaceConfig().userDataDir : undefined
  if (userDataDir === undefined) return () => {}
  const folder = path.join(programNotesDir(userDataDir), runName())
  const file = path.join(folder, String(pid))
  try {
    if (noted !== folder) {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      writeFileSync(path.join(folder, APP_NOTE), processMark())
      noted = folder
    }
    writeFileSync(file, processMark(pid, Date.now()))
  } catch {
    // The disk is full. The program can still be identified by its variable.
  }
  return () => rmSync(file, { force: true })
}
