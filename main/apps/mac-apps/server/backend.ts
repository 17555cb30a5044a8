import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { runProgram } from '../../../base/run-program.ts'
import type { Backend, ProgramAnswer } from '../tools/define-tool.ts'

const OSASCRIPT = '/usr/bin/osascript'
/** A last resort: callers give up earlier, and their signal then ends the program. */
const PROGRAM_TIMEOUT_MS = 60 * 60_000
/** An answer is sent twice, as text and as values, in a message of at most 10 MB. */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024

type Programs = { helper?: string | undefined; osascript?: string; run?: RunProgram }

/** Runs the programs that reach the Mac's apps. */
export function createBackend({ helper, osascript = OSASCRIPT, run = runProgram }: Programs): Backend {
  const answerOf = async (program: string, args: readonly string[], signal: AbortSignal, input?: string): Promise<ProgramAnswer> => {
    const { code, stderr, stdout, truncated } = await run(program, [...args], {
      maxOutputBytes: MAX_ANSWER_BYTES,
      signal,
      timeoutMs: PROGRAM_TIMEOUT_MS,
      ...(input !== undefined && { input }),
    })
    // Half an answer would look like a complete one.
    return truncated
      ? { code: 1, stdout: '', stderr: 'the answer is too long to hand over. Ask for less of it.' }
      : { code, stderr, stdout }
  }
  return {
    ...(helper !== undefined && { helper: (words, signal) => answerOf(helper, words, signal) }),
    // The dash makes osascript read the script from its input. Words after it are never taken for options.
    script: (script, values, signal) => answerOf(osascript, ['-', ...values], signal, script),
  }
}
