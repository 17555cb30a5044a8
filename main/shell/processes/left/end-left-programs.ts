import path from 'node:path'
import { runningPid } from '@tesselwick/shared/processes/running-process.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { readdir, readFile, rm } from '../../../base/files/own-data.ts'
import { logger } from '../../../base/logger.ts'
import { GRACEFUL_EXIT_MS, terminateSubprocessTree, waitForExit } from '../process-trees.ts'
import { isLauncher, processExists, signalProcess } from '../signals.ts'
import { readMarkedPrograms, type MarkedProgram } from './marked-programs.ts'
import { APP_NOTE, programNotesDir, runName } from './program-marks.ts'

/** A program may start others while it is being ended. */
const MAX_ROUNDS = 5

/** Ends everything that programs of this run left running. Called before the app quits. */
export async function endOwnPrograms(userDataDir: string): Promise<void> {
  await endRun(path.join(programNotesDir(userDataDir), runName()))
}

/** Ends everything that one session left running. Returns the commands. */
export function endProgramsOfSession(sessionId: SessionId): Promise<string[]> {
  return endMarked((program) => program.run === runName() && program.sessionId === sessionId)
}

/**
 * Ends programs left by earlier runs of the app that were killed. Nobody else would, and they would continue to change the person's files.
 */
export async function endProgramsOfKilledRuns(userDataDir: string): Promise<void> {
  const folder = programNotesDir(userDataDir)
  // The folder is missing before the first program and after a normal quit.
  const runs = await readdir(folder).catch(() => [])
  for (const run of runs) {
    if (run === runName()) continue
    const app = await readFile(path.join(folder, run, APP_NOTE), 'utf8').catch(() => '')
    if (runningPid(app) === undefined) await endRun(path.join(folder, run))
  }
}

async function endRun(folder: string) {
  const notes = await readdir(folder).catch(() => undefined)
  if (!notes) return
  const programs = notes.filter((note) => note !== APP_NOTE)
  const marks = await Promise.all(programs.map((note) => readFile(path.join(folder, note), 'utf8').catch(() => '')))
  const leaders = marks.flatMap((mark) => runningPid(mark) ?? [])
  const run = path.basename(folder)
  const known = new Map(leaders.map((pid) => [pid, run]))
  const ended = process.platform === 'win32' ? await endTrees(leaders) : await endMarked((program) => program.run === run, known)
  if (ended.length) logger.info(`Ended what programs had left running: ${ended.join(', ')}`)
  await rm(folder, { recursive: true, force: true })
}

async function endTrees(leaders: readonly number[]): Promise<string[]> {
  await Promise.all(leaders.map(terminateSubprocessTree))
  return leaders.map(String)
}

/** Asks programs to end, and then kills those that don't. Returns their commands. */
async function endMarked(isWanted: (program: MarkedProgram) => boolean, known?: ReadonlyMap<number, string>): Promise<string[]> {
  const ended = new Map<number, string>()
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const left = (await readMarkedPrograms({ known })).filter(isWanted)
    if (!left.length) break
    const programs = left.filter((program) => !isLauncher(program))
    for (const { command, pid } of programs) ended.set(pid, command)
    // Spare the sandbox's launcher at first. It would end the programs before they could save.
    const asked = round === 0 ? programs : left
    for (const { pid } of asked) attempt(() => signalProcess(pid, round === 0 ? 'SIGTERM' : 'SIGKILL'))
    await waitForExit(() => !asked.some(({ pid }) => processExists(pid)), GRACEFUL_EXIT_MS)
  }
  return [...ended.values()]
}

function attempt(signal: () => boolean) {
  try {
    signal()
  } catch {
    // It belongs to another account.
  }
}
