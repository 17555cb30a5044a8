import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import {
  Bash,
  type Command,
  CommandCollectorPlugin,
  type CommandNode,
  type ExecResult,
  latin1FromBytes,
  parse,
  type ResolvedCommandContext,
  type ScriptNode,
  serialize,
  type StatementNode,
  unsafeBytesFromLatin1,
} from 'just-bash'
import {
  defineCommand,
  type ShellCommand,
  type ShellCommandContext,
  type ShellCommandResult,
  type ShellFileSystem,
} from '../../contracts.ts'
import { wrapCalls } from '../../file-system/wrap-calls.ts'
import { whyNotOpened, type OpenFile, type Wrote } from '../../launch/redirected-files.ts'
import { SHELL_PATH_DIRS } from '../../paths/refusals.ts'
import { allScriptNodes } from '../../script-nodes.ts'
import { NativeSandboxUnavailableError } from '../../sandbox/wrap.ts'
import { commandKinds, isShells } from './command-kinds.ts'
import type { ProgramFinder } from './program-finder.ts'
import { rewriteScript, rewriteWithin } from './rewrite.ts'
import { runStages } from './run-stages.ts'
import {
  BREATHE_COMMAND,
  EXPORTED_VARIABLE,
  IS_PROGRAM_COMMAND,
  LOOK_UP_COMMAND,
  MAY_WRITE_COMMAND,
  PREPARE_COMMAND,
  REWRITE_COMMAND,
  RUN_COMMAND,
  STATUS_COMMAND,
} from './run-words.ts'
import { spellForInterpreter } from './spelling.ts'

/** After a stop, a command may wait for its programs to end. */
const MAX_STOPPING_MS = 10_000
/** Longer than any command may run in the background. */
const MAX_RUNNING_MS = 48 * 60 * 60 * 1000
const MANY = 100_000_000

type InterpreterParts = {
  commands: ReadonlyMap<string, ShellCommand>
  cwd: string
  env: Record<string, string>
  finder: ProgramFinder
  openFile: OpenFile
  wrote: Wrote
  fs: ShellFileSystem
  /** Whether a sandbox restricts programs to what the chat may reach, as the interpreter's own commands are. */
  isHeld: boolean
  /** Called with errors that aren't those of a command. The interpreter would turn them into a line of text. */
  onFault: (error: Error) => void
}

/** Creates the interpreter for one run. It can use the computer's programs like its own commands. */
export function createInterpreter({ commands, cwd, env, finder, fs, isHeld, onFault, openFile, wrote }: InterpreterParts): Bash {
  const kindOf = commandKinds(commands, isHeld)
  /** The texts of files that have to be rewritten when they are read. */
  const prepared = new Map<string, string>()
  const learned = new Set<string>()

  const done = { exitCode: 0, stdout: '', stderr: '' }
  const rewritten = (text: string) => {
    try {
      return serialize(rewriteWithin(parse(text), kindOf))
    } catch {
      // The interpreter reports the syntax error.
      return text
    }
  }
  const ours: ShellCommand[] = [
    ...commandsWithFaults,
    // The interpreter lacks these two commands, and scripts can do without them. No signals arrive here, and there is nothing to detach.
    defineCommand('disown', async () => done),
    defineCommand('trap', async ([action = '-', ...signals]) => {
      const isMissed = action !== '-' && action !== '' && signals.some((signal) => /^(?:0|(?:SIG)?EXIT|ERR)$/.test(signal))
      const note = 'trap: this shell runs no traps; clean up with commands of their own.\n'
      return { ...done, stderr: isMissed ? note : '' }
    }),
    ...['ulimit', 'umask'].map((name) => defineCommand(name, async () => ({ ...done, exitCode: 1, stderr: `${name}: ${NOT_KEPT}\n` }))),
    defineCommand(IS_PROGRAM_COMMAND, async ([name = '']) => ({ ...done, exitCode: kindOf(name) === 'program' ? 0 : 1 })),
    defineCommand(REWRITE_COMMAND, async ([status, ...words]) => ({
      exitCode: Number(status),
      stdout: rewritten(words.join(' ')),
      stderr: '',
    })),
    defineCommand(LOOK_UP_COMMAND, async (names) => {
      await Promise.all(names.map(knowProgram))
      return done
    }),
    defineCommand(PREPARE_COMMAND, async ([file = ''], { cwd: from }) => {
      const place = fs.resolvePath(from, file)
      // If the file can't be read, the next command reports that.
      const text = await fs.readFile(place).catch(() => undefined)
      if (text !== undefined) prepared.set(place, rewritten(text))
      return done
    }),
    defineCommand(BREATHE_COMMAND, async ([status]) => {
      await breathe()
      return { ...done, exitCode: Number(status) }
    }),
    defineCommand(MAY_WRITE_COMMAND, async (files, context) => {
      for (const file of files)
        try {
          await fs.appendFile(fs.resolvePath(context.cwd, file), '')
        } catch (error) {
          return { ...done, exitCode: 1, stderr: `bash: ${file}: ${whyNotOpened(error)}\n` }
        }
      return done
    }),
  ]
  const runCommand: Command = {
    name: RUN_COMMAND,
    async execute(args, context) {
      const { statuses, ...result } = await runStages(args, toCommandContext(context), { find: finder.find, openFile, wrote })
      const failsByAny = context.env.get('SHELLOPTS')?.split(':').includes('pipefail')
      const exitCode = (failsByAny && statuses.findLast((status) => status !== 0)) || result.exitCode
      return { ...toInterpreterResult({ ...result, exitCode }), ...(statuses.length > 1 && { internalPipeStatusOverride: statuses }) }
    },
  }
  let kept = { exitCode: 0, internalPipeStatusOverride: [0] }
  const statusCommand: Command = {
    name: STATUS_COMMAND,
    async execute([status, ...ofPipeline]) {
      if (status !== undefined) kept = { exitCode: Number(status), internalPipeStatusOverride: ofPipeline.map(Number) }
      return { ...kept, stdout: '', stderr: '' }
    },
  }
  const ourNames = new Set([RUN_COMMAND, STATUS_COMMAND, ...ours.map(({ name }) => name)])

  const bash = new Bash({
    fs: withProgramNames(),
    cwd,
    env,
    customCommands: [...[...commands.values(), ...ours].map(toInterpreterCommand), runCommand, statusCommand].map(tellingFaults),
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
  bash.registerTransformPlugin({
    name: 'programs',
    transform: ({ ast }) => ({ ast: letLoopsBreathe(spellForInterpreter(rewriteScript(ast, kindOf))) }),
  })
  return bash

  function tellingFaults(command: Command): Command {
    return {
      name: command.name,
      async execute(args, context) {
        try {
          return await command.execute(args, context)
        } catch (error) {
          if (error instanceof NativeSandboxUnavailableError) return { exitCode: 126, stdout: '', stderr: `${error.message}\n` }
          if (error instanceof Error && error.name === 'SubprocessTreeTerminationError') onFault(error)
          throw error
        }
      },
    }
  }

  /** Whether a name is a command now. If it is a program's, registers the program as a command first. */
  async function knowProgram(name: string): Promise<boolean> {
    if (isShells(name, commands) || ourNames.has(name) || learned.has(name)) return true
    const command = await finder.onPath(name)
    if (!command) return false
    learned.add(name)
    bash.registerCommand(tellingFaults(toInterpreterCommand(command)))
    return true
  }

  /**
   * The interpreter looks for command files in folders. This makes each program appear where the interpreter looks for its own commands.
   */
  function withProgramNames(): ShellFileSystem {
    return wrapCalls(fs, {
      around({ args: [given], name, run }) {
        const place = String(given)
        const text = name === 'readFile' ? prepared.get(place) : undefined
        if (text !== undefined) {
          prepared.delete(place)
          return Promise.resolve(text)
        }
        const isLookup = (name === 'exists' || name === 'stat') && SHELL_PATH_DIRS.includes(path.posix.dirname(place))
        if (!isLookup) return run()
        return knowProgram(path.posix.basename(place)).then((isKnown) => {
          if (!isKnown) return run()
          return name === 'exists' ? true : (run() as Promise<object>).catch(() => COMMAND_FILE)
        })
      },
    })
  }
}

const NOT_KEPT = "this can't be set beside commands of the app. Run what needs it in a call of its own, without them."

const COMMAND_FILE = { isFile: true, isDirectory: false, isSymbolicLink: false, mode: 0o755, size: 0, mtime: new Date(0) }

// All shells share one thread, and the interpreter yields only when a command waits for something. A loop with only the shell's own
// commands would block every chat, and would never notice that it should stop.

const LOOPS = new Set<unknown>(['CStyleFor', 'For', 'Until', 'While'] satisfies CommandNode['type'][])
/** Passes on the last status, without ending a script that stops at the first failure. */
const [breath] = parse(`${BREATHE_COMMAND} $? && :`).statements

const MAX_HELD_MS = 50
let heldSince = Date.now()

/**
 * Lets each loop of the script yield at the start of a pass if the thread has been busy for long. An extra command in every pass would make
 * loops a hundred times slower.
 */
function letLoopsBreathe(script: ScriptNode): ScriptNode {
  for (const node of allScriptNodes(script)) {
    if (!LOOPS.has(node.type)) continue
    const body = node['body'] as StatementNode[]
    Object.defineProperty(node, 'body', { get: () => (Date.now() - heldSince > MAX_HELD_MS ? [breath, ...body] : body) })
  }
  return script
}

/** Lets everything else that waits for this thread run. */
async function breathe(): Promise<void> {
  await nextTurn()
  heldSince = Date.now()
}

/** Converts one of the app's commands to the interpreter's form. */
function toInterpreterCommand({ execute, name }: ShellCommand): Command {
  return { name, execute: async (args, context) => toInterpreterResult(await execute(args, toCommandContext(context))) }
}

function toCommandContext(context: ResolvedCommandContext): ShellCommandContext {
  const { cwd, exec, exportedEnv = {}, fs, getRegisteredCommands, origCommand, signal } = context
  let input: Uint8Array | undefined
  return {
    cwd,
    env: exportedVariables(exportedEnv, context.env),
    // The one that the interpreter was given.
    fs: fs as ShellFileSystem,
    // Read only on demand, because reading takes the input away from the commands that follow.
    get stdin() {
      return (input ??= Buffer.from(latin1FromBytes(context.stdin), 'latin1'))
    },
    getRegisteredCommands: () => getRegisteredCommands?.() ?? [],
    async exec(command, { stdin, env, ...options }) {
      if (!exec) throw new Error('This shell runs no further command')
      const given = stdin === undefined ? {} : { stdin: Buffer.from(stdin).toString('latin1'), stdinKind: 'bytes' as const }
      return fromInterpreterResult(await exec(command, { ...options, ...given, ...(env && { env, replaceEnv: true }) }))
    },
    ...(signal && { signal }),
    ...(origCommand && { origCommand: async (args) => fromInterpreterResult(await origCommand(args)) }),
  }
}

function exportedVariables(exported: Record<string, string>, all: ReadonlyMap<string, string>): Map<string, string> {
  const variables = new Map(Object.entries(exported))
  for (const name of all.get(EXPORTED_VARIABLE)?.split(' ') ?? []) {
    const value = all.get(name)
    if (name && value !== undefined) variables.set(name, value)
  }
  variables.delete(EXPORTED_VARIABLE)
  return variables
}

function toInterpreterResult({ binaryStdout, exitCode, stderr, stdout }: ShellCommandResult): ExecResult {
  if (!binaryStdout) return { exitCode, stderr, stdout, stdoutKind: 'text' }
  return { exitCode, stderr, stdout: Buffer.from(binaryStdout).toString('latin1'), stdoutKind: 'bytes', stdoutEncoding: 'binary' }
}

function fromInterpreterResult({ exitCode, stderr, stdout, stdoutEncoding, stdoutKind }: ExecResult): ShellCommandResult {
  const isBytes = stdoutKind === 'bytes' || (stdoutKind === undefined && stdoutEncoding === 'binary')
  return {
    exitCode,
    stderr,
    ...(isBytes ? { stdout: '', binaryStdout: Buffer.from(latin1FromBytes(unsafeBytesFromLatin1(stdout)), 'latin1') } : { stdout }),
  }
}

/** Options for which the interpreter's own commands silently give wrong results. Matters on computers that lack the real programs. */
const FAULTS: Readonly<Record<string, RegExp>> = {
  cut: /^(?:-f)?\d+(?:,\d+)+$/,
  jq: /@(?:csv|uri)|\b(?:group_by|min_by|max_by|unique|unique_by)\b/,
  od: /^-(?!c$)/,
  sed: /^-\w*i.|\\[ULE]/,
  stat: /%[^AFns%\s]/,
}

/** These commands refuse such options instead of giving a wrong result. */
const commandsWithFaults: readonly ShellCommand[] = Object.entries(FAULTS).map(([name, fault]) =>
  defineCommand(name, async (args, { origCommand }) => {
    const wrong = args.find((arg) => fault.test(arg))
    if (wrong === undefined && origCommand) return origCommand(args)
    const stderr = `${name}: this computer has no ${name}, and the shell's own can't do ${JSON.stringify(wrong)}. Use a script instead.\n`
    return { exitCode: 2, stdout: '', stderr }
  }),
)
