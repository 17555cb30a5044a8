import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { runDispatched } from '../../command-runs.ts'
import { defineCommand, type Layout, type ShellCommand, type ShellCommandContext, type ShellFileSystem } from '../../contracts.ts'
import { virtualEnvOf } from '../../environment/virtual-env.ts'
import { programSearchPath } from '../../launch/command-context.ts'
import { createPathProgramCommand, type ProgramCommandParts } from '../../launch/path-programs/program-command.ts'
import { programsOnPath, runsNatively } from '../../launch/path-programs/search.ts'
import { hostPathIn } from '../../paths/layout.ts'
import { SHELL_PATH_DIRS } from '../../paths/refusals.ts'
import { isShells } from './command-kinds.ts'

type Place = Pick<ShellCommandContext, 'cwd' | 'env'>

export type ProgramFinder = {
  /** The programs of a name in the order of the PATH, or the one that a path names. */
  programs: (name: string, place: Place) => Promise<string[]>
  /** The command that a name stands for; one that says so where it stands for none. */
  find: (name: string, context: ShellCommandContext) => Promise<ShellCommand>
  /** The command for a program that the interpreter looks for by name, if there is one. */
  onPath: (name: string) => Promise<ShellCommand | undefined>
}

type FinderParts = ProgramCommandParts & {
  chatId: ChatId
  /** The app's own commands. */
  commands: ReadonlyMap<string, ShellCommand>
  fs: ShellFileSystem
  layout: Layout
}

/** Finds what a chat's shell runs for the names that its interpreter does not answer. */
export function createProgramFinder({ chatId, commands, fs, layout, ...parts }: FinderParts): ProgramFinder {
  // The interpreter keeps the environment from whatever looks something up for it.
  const pathExt = process.env['PATHEXT']
  const searchPath = ({ cwd, env }: Place) =>
    programSearchPath({ exportedPath: env.get('PATH'), virtualEnv: virtualEnvOf(hostPathIn(layout, cwd), layout.chat.hostRoot) })
  const startPath = searchPath({ cwd: layout.chat.shellRoot, env: new Map() })
  const programCommand = (name: string, program: string) => recorded(createPathProgramCommand(chatId, name, program, parts), 'path')

  async function programs(name: string, place: Place) {
    if (!name.includes('/')) return programsOnPath(name, { path: searchPath(place), pathExt })
    const hostPath = hostPathIn(layout, fs.resolvePath(place.cwd, name))
    return (await runsNatively(hostPath)) ? [hostPath] : []
  }

  async function find(name: string, context: ShellCommandContext): Promise<ShellCommand> {
    const own = commands.get(name)
    if (own) return own
    const [program] = await programs(name, context)
    if (program) return programCommand(name, program)
    if (!name.includes('/')) return isShells(name, commands) ? interpretersCommand(name) : missing(name)
    // The interpreter tells all programs to lie where it looks for its own commands.
    const isTold = SHELL_PATH_DIRS.includes(path.posix.dirname(name)) && !(await fs.exists(name))
    return isTold ? find(path.posix.basename(name), context) : scriptCommand(name, fs)
  }

  return {
    programs,
    find,
    async onPath(name) {
      const [program] = await programsOnPath(name, { path: startPath, pathExt })
      return program ? programCommand(name, program) : undefined
    },
  }
}

/** A command whose runs are told with the call's. */
export const recorded = (command: ShellCommand, source: Parameters<typeof runDispatched>[1]): ShellCommand => ({
  ...command,
  execute: (args, context) => runDispatched(command.name, source, () => command.execute(args, context)),
})

const missing = (name: string) =>
  defineCommand(name, async () => ({ exitCode: 127, stdout: '', stderr: `bash: ${name}: command not found\n` }))

/** For a command of the interpreter that was reached among programs and has no program of its name here. */
const interpretersCommand = (name: string) =>
  defineCommand(name, (args, { cwd, env, exec, signal, stdin }) =>
    exec(name, { args, cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) }),
  )

/** A file that no system starts by itself is a script for the shell. */
function scriptCommand(name: string, fs: ShellFileSystem): ShellCommand {
  return defineCommand(name, async (args, { cwd, env, exec, signal, stdin }) => {
    const place = fs.resolvePath(cwd, name)
    // What may not be looked at is not there for the agent.
    const stats = await fs.stat(place).catch(() => undefined)
    const failed = (exitCode: number, reason: string) => ({ exitCode, stdout: '', stderr: `bash: ${name}: ${reason}\n` })
    if (!stats) return failed(127, 'No such file or directory')
    if (stats.isDirectory) return failed(126, 'Is a directory')
    if (process.platform !== 'win32' && (stats.mode & 0o111) === 0) return failed(126, 'Permission denied')
    return exec('bash', { args: [place, ...args], cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) })
  })
}
