import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { runDispatched } from '../../command-runs.ts'
import { defineCommand, type Layout, type ShellCommand, type ShellCommandContext, type ShellFileSystem } from '../../contracts.ts'
import { virtualEnvOf } from '../../environment/virtual-env.ts'
import { removingRepositories } from '../../commands/git/remove-repositories.ts'
import { programSearchPath } from '../../launch/command-context.ts'
import { createPathProgramCommand, type ProgramCommandParts } from '../../launch/path-programs/program-command.ts'
import { programsOnPath, runsNatively } from '../../launch/path-programs/search.ts'
import { hostPathIn } from '../../paths/layout.ts'
import { SHELL_PATH_DIRS } from '../../paths/refusals.ts'
import { isShells } from './command-kinds.ts'

type Place = Pick<ShellCommandContext, 'cwd' | 'env'>

export type ProgramFinder = {
  /** The programs with a name in the order of the PATH, or the one at a path. */
  programs: (name: string, place: Place) => Promise<string[]>
  /** The command for a name. If there is none, a command that reports this. */
  find: (name: string, context: ShellCommandContext) => Promise<ShellCommand>
  /** The command for a program that the interpreter looks up by name, if there is one. */
  onPath: (name: string) => Promise<ShellCommand | undefined>
}

type FinderParts = ProgramCommandParts & {
  chatId: ChatId
  /** The app's own commands. */
  commands: ReadonlyMap<string, ShellCommand>
  fs: ShellFileSystem
  layout: Layout
}

/** Finds what a chat's shell runs for names that its interpreter doesn't know. */
export function createProgramFinder({ chatId, commands, fs, layout, ...parts }: FinderParts): ProgramFinder {
  // Read now, because the interpreter hides the environment from functions that it calls.
  const pathExt = process.env['PATHEXT']
  const searchPath = ({ cwd, env }: Place) =>
    programSearchPath({ exportedPath: env.get('PATH'), virtualEnv: virtualEnvOf(hostPathIn(layout, cwd), layout.chat.hostRoot) })
  const startPath = searchPath({ cwd: layout.chat.shellRoot, env: new Map() })
  const programCommand = (name: string, program: string) => {
    const command = recorded(createPathProgramCommand(chatId, name, program, parts), 'path')
    return ['find', 'mv', 'rm'].includes(name) ? removingRepositories(command, layout) : command
  }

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
    // The interpreter reports all programs as being in the folder of its own commands.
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

/** Wraps a command so that its runs are recorded with the call. */
export const recorded = (command: ShellCommand, source: Parameters<typeof runDispatched>[1]): ShellCommand => ({
  ...command,
  execute: (args, context) => runDispatched(command.name, source, () => command.execute(args, context)),
})

const missing = (name: string) =>
  defineCommand(name, async () => ({ exitCode: 127, stdout: '', stderr: `bash: ${name}: command not found\n` }))

/** For a command of the interpreter that was looked up as a program, although the computer has no such program. */
const interpretersCommand = (name: string) =>
  defineCommand(name, (args, { cwd, env, exec, signal, stdin }) =>
    exec(name, { args, cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) }),
  )

/** Runs a file that the system can't start by itself as a shell script. */
function scriptCommand(name: string, fs: ShellFileSystem): ShellCommand {
  return defineCommand(name, async (args, { cwd, env, exec, signal, stdin }) => {
    const place = fs.resolvePath(cwd, name)
    // A file that may not be looked at counts as missing.
    const stats = await fs.stat(place).catch(() => undefined)
    const failed = (exitCode: number, reason: string) => ({ exitCode, stdout: '', stderr: `bash: ${name}: ${reason}\n` })
    if (!stats) return failed(127, 'No such file or directory')
    if (stats.isDirectory) return failed(126, 'Is a directory')
    if (process.platform !== 'win32' && (stats.mode & 0o111) === 0) return failed(126, 'Permission denied')
    return exec('bash', { args: [place, ...args], cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) })
  })
}
