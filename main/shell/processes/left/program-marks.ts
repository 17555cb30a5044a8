import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads'
import { processMark } from '@tesselwick/shared/processes/running-process.ts'
import { getTurnContext } from '../../../base/turns/call-context.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'

// A program can leave its group, its session and its parent, and then nothing of the system's says who started it. So each one gets
// a variable, which all that it starts inherits and whose first value the system keeps; the sandbox's own first process has it too,
// whatever a program inside makes of its environment. Where the system shows no environment, the notes on disk lead to it.

/** `<run of the app>/<session>`. */
export const PROGRAM_VARIABLE = 'TESSELWICK_PROGRAM'

const RUN_KEY = 'tesselwick-run'

/** Names this run of the app. Threads know the same name when it was asked for before they started. */
export function runName(): string {
  const known = getEnvironmentData(RUN_KEY)
  if (typeof known === 'string') return known
  const made = randomUUID()
  setEnvironmentData(RUN_KEY, made)
  return made
}

export const programVariable = () => ({ [PROGRAM_VARIABLE]: `${runName()}/${getTurnContext()?.sessionId ?? ''}` })

/** Each run of the app has a folder here, with the app's own mark and one for each program that runs. */
export const programNotesDir = (userDataDir: string): string => path.join(userDataDir, 'programs')
export const APP_NOTE = 'app'

let noted: string | undefined

/** Notes a program that was started just now; the answered function forgets it. */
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
    // The disk is full. The program's variable still tells whose it is.
  }
  return () => rmSync(file, { force: true })
}
