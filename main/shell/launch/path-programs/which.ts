import { defineCommand, type ShellCommand } from '../../contracts.ts'
import { pathInSandbox } from '../../paths/sandbox-paths.ts'
import { shellPath } from '../../paths/spelling.ts'

type WhichLookups = {
  /** Whether the shell itself implements a command. */
  isShells: (name: string) => boolean
  /** All programs with a name, or the one at a path, in the shell's order of preference. */
  programs: (name: string, context: { cwd: string; env: ReadonlyMap<string, string> }) => Promise<string[]>
}

/** The shell's `which`. Prints the name of a command that the shell implements, and the path of a program. */
export function createWhichCommand({ isShells, programs }: WhichLookups): ShellCommand {
  return defineCommand('which', async (args, context) => {
    const names = args.filter((arg) => !arg.startsWith('-'))
    if (names.length === 0) return { exitCode: 1, stdout: '', stderr: 'which: missing argument\n' }
    const all = args.includes('-a')
    let [stdout, stderr] = ['', '']
    for (const name of names) {
      const found = [
        ...(isShells(name) ? [name] : []),
        ...(await programs(name, context)).map((program) => shellPath(pathInSandbox(program))),
      ]
      if (found.length === 0) stderr += `which: no ${name} among the shell's commands or on PATH\n`
      for (const match of all ? found : found.slice(0, 1)) stdout += `${match}\n`
    }
    return { exitCode: stderr ? 1 : 0, stdout, stderr }
  })
}
