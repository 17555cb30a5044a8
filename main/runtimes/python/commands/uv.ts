/*
 * Turns calls of `uv`, `uvx` and `pip` into runs of one uv program, in the call's folder and with
 * its variables. Both `pip` and `uv pip` first pass a check that there is a virtual environment to
 * change, and only then reach `runUv`. For `uv run` on a skill's project, `runUv` gets an
 * environment prepared beforehand and points uv to it through variables. Problems found on the way
 * come back as results with an exit code and a message, and uv isn't started then.
 */
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { ensureVenv } from '../environments.ts'
import { runUvCommand, withPythonVersionNote } from '../run-uv.ts'
import { nearestVenv, venvPrograms } from '../../../shell/environment/virtual-env.ts'
import { ensurePythonEnvironment } from '../../skills/environments/python-environment.ts'
import { pythonLayerEnv } from '../../skills/environments/site-layer.ts'
import { failureOfSkill, skillWithPython, type LayeredPython } from '../../skills/environments/skill-python.ts'
import type { ShellCommand, ShellCommandContext, ShellCommandResult } from '../../../shell/contracts.ts'
import { resolveCommandContext, type HostCommandContext } from '../../../shell/launch/command-context.ts'
import { commandResult } from '../../../shell/launch/command-result.ts'
import { hostPathArgs } from '../../../shell/launch/host-path-args.ts'
import { programInput, runNative } from '../../../shell/launch/run-native.ts'
import { filterShellOutput } from '../../../shell/output/filter-shell-output.ts'
import { pathOutOfSandbox } from '../../../shell/paths/sandbox-paths.ts'
import { hostPathOf } from '../../../shell/paths/spelling.ts'
import { programCommand } from '../../../shell/commands/app-programs.ts'

const failed = (exitCode: number, stderr: string): ShellCommandResult => ({ exitCode, stdout: '', stderr })

// `uv`, `uvx` and `pip` all run the app's uv. `uv` is its path on this computer. The managed Python must be there.

export const createUvCommand = (chatId: ChatId, uv: string): ShellCommand =>
  programCommand('uv', async (args, context) => {
    if (args[0] === 'self') return failed(1, 'uv: Tesselwick brings this uv up to date itself.\n')
    // `uv pip install x` loses its first word and goes on as `install x`, so it meets the same
    // check as `pip install x`.
    return args[0] === 'pip' ? runPip(args.slice(1), { chatId, context, uv }) : runUv('uv', args, { chatId, context, uv })
  })

/**
 * `uvx x` becomes `uv tool run x`. The name `uvx` is still passed on for the result, and it also
 * keeps the call away from the lookup of a skill's project.
 */
export const createUvxCommand = (chatId: ChatId, uv: string): ShellCommand =>
  programCommand('uvx', (args, context) => runUv('uvx', ['tool', 'run', ...args], { chatId, context, uv }))

export const createPipCommandNamed = (name: string, chatId: ChatId, uv: string): ShellCommand =>
  programCommand(name, async (args, context) => {
    // A version question needs no virtual environment, so it is answered here. If uv prints `uv
    // 1.2`, the answer is `pip (via uv; uv 1.2) from .venv`.
    if (args[0] !== '--version' && args[0] !== '-V') return runPip(args, { chatId, context, uv })
    const { stdout } = await runUvCommand({ args: ['--version'], chatId, signal: context.signal })
    return { exitCode: 0, stdout: `pip (via uv; ${stdout.trim()}) from .venv\n`, stderr: '' }
  })

type UvCall = { chatId: ChatId; context: ShellCommandContext; uv: string }

async function runPip(args: readonly string[], call: UvCall): Promise<ShellCommandResult> {
  // Has to finish before uv starts, because it may also recreate an environment whose interpreter
  // is gone.
  const problem = await environmentProblem(call.chatId, args, call.context)
  return problem === undefined ? runUv('uv', ['pip', ...args], call) : failed(1, problem)
}

async function runUv(name: 'uv' | 'uvx', args: readonly string[], { chatId, context, uv }: UvCall): Promise<ShellCommandResult> {
  const { env, hostCwd: cwd } = await resolveCommandContext(chatId, context)
  const skill = name === 'uv' ? await skillProjectEnvironment(args, chatId, context, cwd) : undefined
  if (skill?.error) return failed(1, skill.error.output)
  // The skill's variables are spread after the call's own and so replace them. Their PATH already
  // contains the old one.
  const options = { cancelSignal: context.signal, cwd, env: { ...env, ...(skill && inSkill(skill, env)) }, ...programInput(context) }
  const readable = (text: string) => withPythonVersionNote(filterShellOutput(text))
  return runNative(context, uv, hostPathArgs([...args]), options, (finished) => commandResult(finished, name, readable))
}

/** The environment in which `uv run` runs a skill's project, since the project itself may be read-only. */
async function skillProjectEnvironment(
  args: readonly string[],
  chatId: ChatId,
  { signal }: ShellCommandContext,
  folder: string,
): Promise<LayeredPython | undefined> {
  // Only `run` as the first word counts. Other subcommands, and a `run` that names no folder, go
  // to uv unchanged.
  const project = args[0] === 'run' ? projectArg(args) : undefined
  const skillDir = project === undefined ? undefined : await skillWithPython(pathOutOfSandbox(path.resolve(folder, hostPathOf(project))))
  if (!skillDir) return undefined
  const { error, venv } = await ensurePythonEnvironment(chatId, signal, skillDir)
  // The layer is looked up from the folder of the call, not from the project, so the agent's own
  // packages are added to the skill's.
  const layer = nearestVenv(chatId, folder)
  return error ? { error: failureOfSkill(skillDir, error) } : { venv, ...(layer && { layer }) }
}

/** The folder given by `--project` or `--directory`. */
export function projectArg(args: readonly string[]): string | undefined {
  // In `run -- --project a`, only `run` is searched, because the rest is meant for the program
  // that uv starts.
  const end = args.indexOf('--')
  const own = end < 0 ? args : args.slice(0, end)
  for (const [index, arg] of own.entries()) {
    // `--project=a` gives `a` directly, and a bare `--project` gives the following word, or
    // undefined at the end of the line. The `$` keeps longer option names from matching.
    const named = /^--(?:project|directory)(?:=(.*))?$/s.exec(arg)
    if (named) return named[1] ?? own[index + 1]
  }
  return undefined
}

/**
 * Variables for a host process, so the PATH is joined with the platform's own delimiter. Without
 * an environment nothing is set, and uv behaves as usual.
 */
const inSkill = ({ layer, venv }: LayeredPython, env: HostCommandContext['env']): HostCommandContext['env'] =>
  venv === undefined
    ? {}
    : {
        PATH: [venvPrograms(venv), env['PATH']].filter(Boolean).join(path.delimiter),
        // Use the environment as it is, and leave the skill's lockfile alone.
        UV_NO_SYNC: '1',
        UV_PROJECT_ENVIRONMENT: venv,
        VIRTUAL_ENV: venv,
        ...(layer && pythonLayerEnv(layer, env['PYTHONPATH'])),
      }

/**
 * Subcommands that write to an environment. Others, such as `list`, aren't checked.
 */
const CHANGES_ENVIRONMENT = new Set(['install', 'sync', 'uninstall'])
/**
 * Options with which the caller picks the target, so no environment is needed nearby. `--python`
 * and `--python=x` match, but `--python-version` doesn't.
 */
const NAMES_ANOTHER = /^(?:-p|--python|-t|--target|--prefix)(?:=|$)/

/**
 * Why packages can't be installed here. They need a virtual environment. uv's own message about a missing one would lead the agent to
 * change the Python that everybody shares.
 */
async function environmentProblem(chatId: ChatId, args: readonly string[], context: ShellCommandContext): Promise<string | undefined> {
  if (!CHANGES_ENVIRONMENT.has(args[0]) || args.some((arg) => NAMES_ANOTHER.test(arg))) return undefined
  const { hostCwd } = await resolveCommandContext(chatId, context)
  const venv = nearestVenv(chatId, hostCwd)
  // An environment that is there may still be unusable, so it is repaired first. Only a failure
  // has an output. Otherwise the answer is undefined, which `runPip` takes as permission to go on.
  if (venv) return (await ensureVenv(chatId, venv, context.signal))?.output
  return 'There is no virtual environment in this folder or above it. Make one with `uv venv`, then run this again.\n'
}
