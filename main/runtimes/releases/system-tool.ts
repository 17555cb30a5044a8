import path from 'node:path'
import type { RunOptions, RunOutcome, RunProgram } from '@tesselwick/shared/program-runner.ts'
import { runProgram } from '../../base/run-program.ts'

/** For the system's own tools, which process hundreds of megabytes. */
export const UNPACK_TIMEOUT_MS = 15 * 60_000

export const systemRun: RunProgram = runProgram

/** Runs one of the system's tools. If it fails, rejects with the tool's own message. */
export async function runTool(run: RunProgram, program: string, args: string[], options: Partial<RunOptions> = {}): Promise<RunOutcome> {
  const outcome = await run(program, args, { timeoutMs: UNPACK_TIMEOUT_MS, ...options })
  if (outcome.code === 0) return outcome
  const why = outcome.timedOut ? 'took too long' : `failed (exit ${outcome.code ?? outcome.signal ?? 'none'})`
  const said = programOutput(outcome)
  throw new Error(`${path.basename(program)} ${why}${said && `: ${said}`}`)
}

export const programOutput = ({ stderr, stdout }: RunOutcome): string => `${stdout}${stderr}`.trim()
