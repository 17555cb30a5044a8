import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { addToPythonPath, ensurePythonRuntime } from '../../environment/script-modules/script-modules.ts'
import { defineCommand, type ShellCommand } from '../../contracts.ts'
import { resolveCommandContext } from '../command-context.ts'
import { hostPathArgs } from '../host-path-args.ts'
import { commandResult } from '../command-result.ts'
import { programInput, runNative } from '../run-native.ts'
import { openScriptChannel, scriptSurfaceOpen, type AnswerScript } from '../script-channel.ts'

export type ProgramCommandParts = {
  answerScript?: AnswerScript | undefined
  /** Called with what the program wrote to its standard error, wherever the script redirects that, and with the folder in which it ran. */
  onComplaints?: (written: string, cwd: string) => void
}

/** A shell command that runs a program of the computer. */
export function createPathProgramCommand(
  chatId: ChatId | typeof WINDOW_ID,
  name: string,
  hostPath: string,
  { answerScript, onComplaints }: ProgramCommandParts = {},
): ShellCommand {
  return defineCommand(
    name,
    async (args, context) => {
      const { env, hostCwd } = await resolveCommandContext(chatId, context)
      const isBatch = isBatchFile(hostPath)
      const hostArgs = hostPathArgs(args)
      const runsPython = RUNS_PYTHON.test(name) || (STARTS_OTHERS.test(name) && args.some((arg) => NAMES_PYTHON.test(arg)))
      const speaksToApp = answerScript && scriptSurfaceOpen() && runsPython
      const scriptChannel = speaksToApp ? await openScriptChannel(answerScript, context.signal) : undefined
      const options = {
        cancelSignal: context.signal,
        cwd: hostCwd,
        env: {
          ...getWorkspaceConfig().nodeExecEnv,
          ...env,
          ...(scriptChannel && { PYTHONPATH: addToPythonPath(ensurePythonRuntime().modules, env['PYTHONPATH']) }),
        },
        ...programInput(context),
        windowsVerbatimArguments: isBatch,
        scriptChannel,
      }
      const [program, programArgs] = isBatch
        ? [process.env['COMSPEC'] ?? 'cmd.exe', batchFileArgs(hostPath, hostArgs)]
        : [hostPath, hostArgs]
      return runNative(context, program, programArgs, options, (finished) => {
        if (finished.complaints) onComplaints?.(finished.complaints, context.cwd)
        return commandResult(finished, name)
      })
    },
    { acceptsPipeHandoff: true },
  )
}

const RUNS_PYTHON = /(?:^|\/)(?:python[\d.]*|[^/]+\.py)$/
const STARTS_OTHERS = /^(?:bash|env|find|nice|nohup|sh|timeout|xargs)$/
const NAMES_PYTHON = /\bpython|\.py\b/

const BATCH_FILE = /\.(?:bat|cmd)$/i
const isBatchFile = (hostPath: string) => BATCH_FILE.test(hostPath)

/**
 * The arguments for running a batch file with Windows' command interpreter. That reads the whole line before the batch file does. Even in
 * quotes it expands `%NAME%` and ends at a line break, which can't be escaped.
 */
export function batchFileArgs(file: string, args: readonly string[]): string[] {
  const unsafe = [file, ...args].find((word) => /[\r\n%!\0]/.test(word))
  if (unsafe !== undefined)
    throw new Error(`A batch file can't be given ${JSON.stringify(unsafe)}: Windows would read its line breaks, "%" or "!" as commands.`)
  const quoted = [file, ...args].map((word) => `"${word.replaceAll('"', '""').replace(/\\+$/, '$&$&')}"`)
  return ['/d', '/s', '/v:off', '/c', `"${quoted.join(' ')}"`]
}
