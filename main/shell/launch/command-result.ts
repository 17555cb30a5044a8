import { isUtf8 } from 'node:buffer'
import type { ShellCommandResult } from '../contracts.ts'
import { collapseProgress, filterShellOutput } from '../output/filter-shell-output.ts'
import { currentRoute } from './program-route.ts'
import { MAX_STDOUT_BYTES } from './run-native.ts'
import { shimOutput, type FinishedProgram } from './shim-notes.ts'

const cleaned = (text: string) => filterShellOutput(collapseProgress(text))

/** A shell command's result from a program that has ended. `clean` prepares its text for the agent. */
export function commandResult(finished: FinishedProgram, name: string, clean: (text: string) => string = cleaned): ShellCommandResult {
  const { stderr, stdout } = shimOutput(finished, name)
  const cut = finished.isMaxBuffer ? `${name}: only the first ${MAX_STDOUT_BYTES / 1024 / 1024} MB of its output were kept.\n` : ''
  return {
    exitCode: finished.exitCode ?? 1,
    stderr: clean(stderr) + cut,
    ...outputOf(stdout, clean),
  }
}

/** A file, a variable or another command must get exactly what the program wrote. */
function outputOf(stdout: Buffer, clean: (text: string) => string): Pick<ShellCommandResult, 'binaryStdout' | 'stdout'> {
  if (currentRoute().stdout === 'used' || stdout.includes(0) || !isUtf8(stdout)) return { stdout: '', binaryStdout: stdout }
  return { stdout: clean(stdout.toString('utf8')) }
}
