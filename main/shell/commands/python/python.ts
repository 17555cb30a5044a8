import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { pythonToRun } from '../../../runtimes/python/environments.ts'
import { MANAGED_PYTHON_VERSION, uvProgram } from '../../../runtimes/python/overlay.ts'
import type { ShellCommand } from '../../contracts.ts'
import { resolveCommandContext } from '../../launch/command-context.ts'
import { createPathProgramCommand, type ProgramCommandParts } from '../../launch/path-programs/program-command.ts'
import { programCommand } from '../app-programs.ts'
import { uvCommands } from './uv.ts'

const NAMES = ['python', 'python3', `python${MANAGED_PYTHON_VERSION}`]

/**
 * Python as agents have it: the app's own, with the packages of the nearest virtual environment, and what installs them. Where
 * the computer lacks the app's uv, its own programs answer by these names.
 */
export function pythonCommands(chatId: ChatId, parts: ProgramCommandParts): ShellCommand[] {
  const uv = uvProgram()
  return uv ? [...NAMES.map((name) => createPythonCommand(name, chatId, parts)), ...uvCommands(chatId, uv)] : []
}

const createPythonCommand = (name: string, chatId: ChatId, parts: ProgramCommandParts) =>
  programCommand(name, async (args, context) => {
    const { hostCwd } = await resolveCommandContext(chatId, context)
    const chosen = await pythonToRun(chatId, hostCwd, context.signal)
    if ('exitCode' in chosen) return { exitCode: chosen.exitCode, stdout: '', stderr: chosen.output }
    return createPathProgramCommand(chatId, name, chosen.interpreter, parts).execute(args, context)
  })
