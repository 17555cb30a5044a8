import path from 'node:path'
import { Bash, CommandCollectorPlugin, parse, serialize, type Command } from 'just-bash'
import { runDispatched } from '../../agent-tools/bash-call/command-runs.ts'
import { withinCall } from '../../agent-tools/call-context.ts'
import { nativeReachFor } from '../../agent-tools/permissions/grants/native-reach.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { defineCommand, type ShellCommand, type ShellCommandContext, type ShellFileSystem } from '../contracts.ts'
import type { KeepOriginal } from '../file-system/original-keeping-fs.ts'
import { shellFs } from '../file-system/shell-fs.ts'
import { wrapCalls } from '../file-system/wrap-calls.ts'
import { programSearchPath, virtualEnvOf } from '../launch/command-context.ts'
import { createNodeCommand } from '../launch/node.ts'
import { createPathProgramCommand } from '../launch/path-programs/program-command.ts'
import { programsOnPath, runsNatively } from '../launch/path-programs/search.ts'
import { createWhichCommand } from '../launch/path-programs/which.ts'
import type { AnswerScript } from '../launch/script-channel/open-channel.ts'
import { folderVariables } from '../paths/folder-variables.ts'
import { SHELL_PATH_DIRS } from '../paths/refusals.ts'
import { hostPathOf, shellPath } from '../paths/spelling.ts'
import { NativeSandboxUnavailableError } from '../sandbox/wrap.ts'
import { toCommandContext, toInterpreterCommand, toInterpreterResult } from './interpreter/command-adapter.ts'
import { commandKinds, isShells, systemProgram } from './interpreter/command-kinds.ts'
import { rewriteScript } from './interpreter/rewrite.ts'
import { runStages } from './interpreter/run-stages.ts'
import {
  IS_PROGRAM_COMMAND,
  LOOK_UP_COMMAND,
  MAY_WRITE_COMMAND,
  PREPARE_COMMAND,
  REWRITE_COMMAND,
  RUN_COMMAND,
  withoutMarks,
} from './interpreter/run-words.ts'
import type { ChatShell, ShellOptions, ShellRunResult } from './shell-options.ts'

export type ChatShellParts = {
  /** The app's own commands; a program's or the interpreter's command of the same name stands back. */
  commands?: readonly ShellCommand[]
  /** Answers what scripts ask of the in-shell program. */
  answerScript?: AnswerScript | undefined
  keep?: KeepOriginal | undefined
}

/** A command may wait for its programs to end after it was told to stop. */
const MAX_STOPPING_MS = 10_000
/** Longer than any command may run in the background. */
const MAX_RUNNING_MS = 48 * 60 * 60 * 1000
const MANY = 100_000_000

/** Builds the shell of one call: the interpreter over the chat's disk, with its commands and the computer's programs. */
export async function createChatShell(options: ShellOptions, { answerScript, commands = [], keep }: ChatShellParts = {}): Promise<ChatShell> {
  const { chatId, layout, projectDir, skillDir } = options
  const { fs, refusals } = await shellFs(layout, keep ? { keep } : {})
  const nativeReach = getWorkspaceConfig().nativeSandbox ? nativeReachFor(layout.rules, layout) : undefined
  const own = new Map<string, ShellCommand>()
  const kindOf = commandKinds(own)
  const searchPath = ({ cwd, env }: Pick<ShellCommandContext, 'cwd' | 'env'>) =>
    programSearchPath({ exportedPath: env.get('PATH'), virtualEnv: virtualEnvOf(hostPathOf(cwd), layout.chat.hostRoot) })
  const pathExt = process.env['PATHEXT']
  const programs = async (name: string, context: Pick<ShellCommandContext, 'cwd' | 'env'>) => {
    if (!name.includes('/')) return programsOnPath(name, { path: searchPath(context), pathExt })
    const hostPath = hostPathOf(fs.resolvePath(context.cwd, name))
    return (await runsNatively(hostPath)) ? [hostPath] : []
  }
  /** An error that the call itself must hear of; the interpreter would make a line of text of it. */
  let fault: Error | undefined

  const app = [createNodeCommand(chatId, answerScript), createWhichCommand({ isShells: (name) => isShells(name, own), programs }), ...commands]
  for (const command of app) own.set(command.name, recorded(command, command.acceptsPipeHandoff ? 'bundled' : 'tesselwick'))

  async function find(name: string, context: ShellCommandContext): Promise<ShellCommand> {
    const known = own.get(name)
    if (known) return known
    const [program] = await programs(name, context)
    if (program) return recorded(createPathProgramCommand(chatId, name, program, answerScript), 'path')
    const named = path.posix.basename(name)
    // What the shell's own lookups answer for a program that lies elsewhere.
    if (name !== named && SHELL_PATH_DIRS.includes(path.posix.dirname(name)) && !(await fs.exists(name))) return find(named, context)
    if (name === named && isShells(name, own)) return ofInterpreter(name)
    return name.includes('/') ? scriptCommand(name, fs) : failing(name, 127, `${name}: command not found`)
  }

  const internal: ShellCommand[] = [
    defineCommand(IS_PROGRAM_COMMAND, async ([name = '']) => ({ exitCode: kindOf(name) === 'program' ? 0 : 1, stdout: '', stderr: '' })),
    defineCommand(REWRITE_COMMAND, async (words) => ({ exitCode: 0, stdout: rewritten(words.join(' ')), stderr: '' })),
    defineCommand(PREPARE_COMMAND, async ([file = ''], context) => {
      const place = context.fs.resolvePath(context.cwd, file)
      // A file that cannot be read is the next command's to complain of.
      const text = await context.fs.readFile(place).catch(() => undefined)
      if (text !== undefined) prepared.set(place, rewritten(text))
      return { exitCode: 0, stdout: '', stderr: '' }
    }),
    defineCommand(LOOK_UP_COMMAND, async (names) => {
      await Promise.all(names.map((name) => knowProgram(name)))
      return { exitCode: 0, stdout: '', stderr: '' }
    }),
    defineCommand(MAY_WRITE_COMMAND, async (files, context) => {
      for (const file of files)
        try {
          await context.fs.appendFile(context.fs.resolvePath(context.cwd, file), '')
        } catch (error) {
          return { exitCode: 1, stdout: '', stderr: `bash: ${file}: ${whyNotWritten(error)}\n` }
        }
      return { exitCode: 0, stdout: '', stderr: '' }
    }),
  ]
  const internalNames = new Set([RUN_COMMAND, ...internal.map(({ name }) => name)])
  const rewritten = (text: string) => {
    try {
      return serialize(rewriteScript(parse(text), kindOf))
    } catch {
      // The interpreter tells what is wrong with it.
      return text
    }
  }

  const prepared = new Map<string, string>()
  const learned = new Set<string>()
  const runCommand: Command = {
    name: RUN_COMMAND,
    async execute(args, context) {
      const { statuses, ...result } = await runStages(args, toCommandContext(context), find)
      const failsByAny = context.env.get('SHELLOPTS')?.split(':').includes('pipefail')
      const exitCode = (failsByAny && statuses.findLast((status) => status !== 0)) || result.exitCode
      return { ...toInterpreterResult({ ...result, exitCode }), ...(statuses.length > 1 && { internalPipeStatusOverride: statuses }) }
    },
  }

  const bash = new Bash({
    fs: withProgramNames(fs),
    cwd: layout.chat.shellRoot,
    env: {
      HOME: shellPath(layout.rules.home),
      TMPDIR: layout.temp[0]?.shellRoot ?? '/tmp',
      ...folderVariables(layout, skillDir, projectDir),
    },
    customCommands: [...[...own.values(), ...internal].map(toInterpreterCommand), runCommand].map(reportingFaults),
    executionLimits: {
      maxCallDepth: 1000,
      maxCommandCount: MANY,
      maxExecutionTimeMs: MAX_RUNNING_MS,
      maxExtensionCleanupTimeMs: MAX_STOPPING_MS,
      maxLoopIterations: MANY,
      maxWorkUnits: MANY,
    },
  })
  bash.registerTransformPlugin(new CommandCollectorPlugin())
  bash.registerTransformPlugin({ name: 'programs', transform: ({ ast }) => ({ ast: rewriteScript(ast, kindOf) }) })

  function reportingFaults({ execute, name }: Command): Command {
    return {
      name,
      async execute(args, context) {
        try {
          return await execute(args, context)
        } catch (error) {
          if (error instanceof NativeSandboxUnavailableError) return { exitCode: 126, stdout: '', stderr: `${error.message}\n` }
          if (error instanceof Error && error.name === 'SubprocessTreeTerminationError') fault = error
          throw error
        }
      },
    }
  }

  /** Lookups of the interpreter find each program where it looks for its own commands. */
  function withProgramNames(disk: ShellFileSystem): ShellFileSystem {
    const lookUp = async (place: string) => SHELL_PATH_DIRS.includes(path.posix.dirname(place)) && knowProgram(path.posix.basename(place))
    return wrapCalls(disk, {
      around: ({ args: [place], name, run }) => {
        if (name === 'readFile' && prepared.has(String(place))) {
          const text = prepared.get(String(place))
          prepared.delete(String(place))
          return Promise.resolve(text)
        }
        if (name !== 'exists' && name !== 'stat') return run()
        return lookUp(String(place)).then((isCommand) => {
          if (!isCommand) return run()
          return name === 'exists' ? true : (run() as Promise<object>).catch(() => COMMAND_FILE)
        })
      },
    })
  }
  const programPath = searchPath({ cwd: layout.chat.shellRoot, env: new Map() })

  /** Whether a name is a command's by now: one of the shell's, or a program that is made one. */
  async function knowProgram(name: string): Promise<boolean> {
    if (isShells(name, own) || internalNames.has(name) || learned.has(name)) return true
    const [program] = await programsOnPath(name, { path: programPath, pathExt })
    if (!program) return false
    learned.add(name)
    const command = recorded(createPathProgramCommand(chatId, name, program, answerScript), 'path')
    bash.registerCommand(reportingFaults(toInterpreterCommand(command)))
    return true
  }

  return {
    exec: (command, { args, cwd, env, signal, stdin } = {}) =>
      withinCall({ nativeReach }, async () => {
        const given = {
          ...(args && { args }),
          ...(cwd !== undefined && { cwd }),
          ...(env && { env, replaceEnv: true }),
          ...(signal && { signal }),
          ...(stdin && { stdin: Buffer.from(stdin).toString('latin1'), stdinKind: 'bytes' as const }),
        }
        refusals.clear()
        const result = await bash.exec(command, given).catch((error: unknown) => ({
          exitCode: 1,
          stdout: '',
          stderr: `bash: ${error instanceof Error ? error.message : String(error)}\n`,
          metadata: undefined,
        }))
        if (fault) throw fault
        return answered(result, refusals)
      }),
  }
}

const COMMAND_FILE = { isFile: true, isDirectory: false, isSymbolicLink: false, mode: 0o755, size: 0, mtime: new Date(0) }

function answered(
  { exitCode, metadata, stderr, stdout }: { exitCode: number; stdout: string; stderr: string; metadata?: Record<string, unknown> | undefined },
  refusals: ReadonlySet<string>,
): ShellRunResult {
  const names = metadata?.['commands']
  // What the rules say stands beside the commands' own words, which only know that something is missing.
  const notes = [...refusals].map((note) => `${note}\n`).join('')
  return {
    exitCode,
    stdout,
    stderr: withoutMarks(stderr) + notes,
    commands: Array.isArray(names) ? names.map(String) : [],
  }
}

const recorded = (command: ShellCommand, source: Parameters<typeof runDispatched>[1]): ShellCommand => ({
  ...command,
  execute: (args, context) => runDispatched(command.name, source, () => command.execute(args, context)),
})

const failing = (name: string, exitCode: number, reason: string): ShellCommand =>
  defineCommand(name, async () => ({ exitCode, stdout: '', stderr: `bash: ${reason}\n` }), { acceptsPipeHandoff: false })

/** A command of the interpreter among programs: the system's program of that name, else the interpreter after all. */
function ofInterpreter(name: string): ShellCommand {
  return defineCommand(name, (args, { cwd, env, exec, signal, stdin }) =>
    exec(`'${name}'`, { args, cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) }),
  )
}

/** A file without a line that names its interpreter is the shell's to run. */
function scriptCommand(name: string, fs: ShellFileSystem): ShellCommand {
  return defineCommand(name, async (args, { cwd, env, exec, signal, stdin }) => {
    const place = fs.resolvePath(cwd, name)
    const stats = await fs.stat(place).catch(() => undefined)
    const failed = (exitCode: number, reason: string) => ({ exitCode, stdout: '', stderr: `bash: ${name}: ${reason}\n` })
    if (!stats) return failed(127, 'No such file or directory')
    if (stats.isDirectory) return failed(126, 'Is a directory')
    if (process.platform !== 'win32' && (stats.mode & 0o111) === 0) return failed(126, 'Permission denied')
    return exec('bash', { args: [place, ...args], cwd, env: Object.fromEntries(env), stdin, ...(signal && { signal }) })
  })
}

function whyNotWritten(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  const reason = /^E[A-Z]+: ([^,]+)/.exec(message)?.[1] ?? message
  return reason.charAt(0).toUpperCase() + reason.slice(1)
}
