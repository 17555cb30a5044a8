/*
 * Builds the shell commands for `python`, `uv`, `uvx` and `pip` and decides at each call which
 * program answers. Each command is wrapped so that it first waits for the managed Python, and a
 * program of the same name on the PATH steps in if that fails. A Python call then looks for a
 * skill's environment before it asks `pythonToRun` for the nearest virtual environment or the
 * managed interpreter. The variables that belong to this choice are laid over the caller's just
 * before the program starts.
 */
import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { FOLDER_VARIABLES } from '../../../permissions/places/folder-variables.ts'
import type { FailureRecord } from '../../build-once.ts'
import { addToPythonPath, ensurePythonRuntime } from '../../../shell/environment/script-modules/script-modules.ts'
import { pythonScript, withoutEnvironmentFlags } from '../command-line.ts'
import { pythonToRun, untilStopped } from '../environments.ts'
import { ensureManagedPython, managedPythonInTime, mayHaveManagedPython } from '../managed-python.ts'
import { foundManagedPython } from '../../../shell/environment/found-python.ts'
import { MANAGED_PYTHON_VERSION } from '../../../shell/environment/python-tools-env.ts'
import { venvPrograms, venvPython } from '../../../shell/environment/virtual-env.ts'
import { pythonLayerEnv } from '../../skills/environments/site-layer.ts'
import { skillPythonToRun, type LayeredPython } from '../../skills/environments/skill-python.ts'
import type { ShellCommand } from '../../../shell/contracts.ts'
import { resolveCommandContext } from '../../../shell/launch/command-context.ts'
import { createPathProgramCommand, type ProgramCommandParts } from '../../../shell/launch/path-programs/program-command.ts'
import { programsOnPath } from '../../../shell/launch/path-programs/search.ts'
import { pathOutOfSandbox } from '../../../shell/paths/sandbox-paths.ts'
import { hostPathOf, shellPath } from '../../../shell/paths/spelling.ts'
import { programCommand } from '../../../shell/commands/app-programs.ts'
import { createPipCommandNamed, createUvCommand, createUvxCommand } from './uv.ts'

const NAMES = ['python', 'python3', `python${MANAGED_PYTHON_VERSION}`]

/**
 * Python for agents: the app's own, with the packages of the nearest virtual environment, and tools to install more. It is installed when
 * one of these commands is first used. As long as that isn't possible, the computer's own programs are used.
 */
export function pythonCommands(chatId: ChatId, parts: ProgramCommandParts): ShellCommand[] {
  if (!mayHaveManagedPython()) return []
  const uv = getWorkspaceConfig().uvBinPath
  return [
    ...NAMES.map((name) => createPythonCommand(name, chatId, parts)),
    createUvCommand(chatId, uv),
    createUvxCommand(chatId, uv),
    ...['pip', 'pip3'].map((name) => createPipCommandNamed(name, chatId, uv)),
  ].map((command) => orComputersOwn(command, chatId, parts))
}

/** Runs the computer's program of the same name if the managed Python can't be had. */
function orComputersOwn({ execute, name }: ShellCommand, chatId: ChatId, parts: ProgramCommandParts): ShellCommand {
  // Read now, because the interpreter hides the environment from functions that it calls.
  const pathExt = process.env['PATHEXT']
  return programCommand(name, async (args, context) => {
    const { signal } = context
    // Searched with the PATH of this call, so a change that the agent made to it counts. The first
    // match wins, and no match gives undefined.
    const own = async () => {
      const { env } = await resolveCommandContext(chatId, context)
      return (await programsOnPath(name, { path: env['PATH'] ?? '', pathExt }))[0]
    }
    // The search is skipped once the managed Python is found, so `program` is also undefined when
    // no fallback is needed.
    const program = foundManagedPython() ? undefined : await own()
    // Without a fallback there is nothing else to run, so the call waits for
    // `ensureManagedPython`. Both waits answer undefined on success and a failure record
    // otherwise, and an abort also gives a record.
    const missing = await untilStopped(program ? managedPythonInTime() : ensureManagedPython(), signal)
    if (!missing) return execute(args, context)
    // An abort arrives here as a record too. Without the check of the signal, a cancelled call
    // would go on to start the computer's own program.
    if (!program || signal?.aborted) return failed(missing)
    return createPathProgramCommand(chatId, name, program, parts).execute(args, context)
  })
}

const createPythonCommand = (name: string, chatId: ChatId, parts: ProgramCommandParts) =>
  programCommand(name, async (given, context) => {
    const { signal } = context
    const { hostCwd: folder } = await resolveCommandContext(chatId, context)
    // A flag such as `-I` would make the interpreter ignore the PYTHONPATH that is set further
    // down, and the packages with it. So the flags are taken out here, and their effect on the
    // caller's variables is imitated below.
    const { args, ignoresEnvironment } = withoutEnvironmentFlags(given)
    const script = pythonScript(given)
    const lastSkillDir = context.env.get(FOLDER_VARIABLES.skill)
    // A relative script is resolved against the call's folder: `run.py` in `/work/chat` becomes
    // `/work/chat/run.py`. Without a script, as with `python -c`, only the last skill's folder and
    // the current one can decide.
    const skill = await skillPythonToRun({
      chatId,
      folder,
      lastSkillDir: lastSkillDir && hostPathOf(lastSkillDir),
      script: script && pathOutOfSandbox(path.resolve(folder, hostPathOf(script))),
      signal,
    })
    if (skill?.error) return failed(skill.error)
    // A skill's environment goes before the nearest virtual environment. `pythonToRun` is also
    // asked when there is a skill answer without `venv`.
    const chosen = skill?.venv ? { interpreter: venvPython(skill.venv), venv: skill.venv } : await pythonToRun(chatId, folder, signal)
    if ('exitCode' in chosen) return failed(chosen)
    // Ignoring the environment is meant for the script's exported variables, not for those that the app sets.
    const env = new Map([...context.env].filter(([variable]) => !ignoresEnvironment || !variable.startsWith('PYTHON')))
    // Works on the filtered variables, so a PYTHONPATH that was just dropped isn't joined in
    // again.
    const own = environmentOf(chosen.venv, skill, env)
    // The app's entries come last in the map and so replace the caller's entries of the same name.
    return createPathProgramCommand(chatId, name, chosen.interpreter, parts).execute(args, {
      ...context,
      env: new Map([...env, ...Object.entries(own)]),
    })
  })

const failed = ({ exitCode, output }: FailureRecord) => ({ exitCode, stdout: '', stderr: output })

/**
 * Covers three cases. Without a virtual environment, the app's own folders join PYTHONPATH. With
 * the agent's environment nothing is added, since its interpreter finds its packages itself. With
 * a skill's environment, its programs lead the PATH and the agent's packages are layered in.
 */
function environmentOf(venv: string | undefined, skill: LayeredPython | undefined, env: ReadonlyMap<string, string>) {
  const current = env.get('PYTHONPATH')
  if (!venv) {
    const { modules, site } = ensurePythonRuntime()
    return { PYTHONPATH: addToPythonPath(site, addToPythonPath(modules, current)) }
  }
  return {
    // Programs that the script starts by name run with the same packages.
    ...(skill?.venv && { PATH: [shellPath(venvPrograms(skill.venv)), env.get('PATH')].filter(Boolean).join(':') }),
    ...(skill?.layer && pythonLayerEnv(skill.layer, current)),
  }
}
