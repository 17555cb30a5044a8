import { pathToFileURL } from 'node:url'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { nodeStartModule } from '../environment/script-modules/script-modules.ts'
import { defineCommand, type ShellCommand, type ShellCommandContext, type ShellCommandResult } from '../contracts.ts'
import { resolveCommandContext } from './command-context.ts'
import { commandResult } from './command-result.ts'
import { hostPathArgs } from './host-path-args.ts'
import { inputOf, runNative } from './run-native.ts'
import { openScriptChannel, scriptSurfaceOpen, type AnswerScript } from './script-channel/open-channel.ts'
import { ensureAppStubs } from './stub-program.ts'

type NodeRun = {
  chatId: ChatId | typeof WINDOW_ID
  args: readonly string[]
  context: ShellCommandContext
  cwd?: string
  env?: Record<string, string | undefined>
  input?: Uint8Array | undefined
  answerScript?: AnswerScript | undefined
}

/** Runs the Node.js that the app itself runs on, for a command of the shell. */
export async function execNode({ answerScript, args, chatId, context, cwd, env, input }: NodeRun): Promise<ShellCommandResult> {
  const reachesApp = answerScript !== undefined && scriptSurfaceOpen()
  ensureAppStubs(reachesApp ? ['agent-browser', 'tesselwick'] : ['agent-browser'])
  const start = args[0] === '--version' ? [] : ['--import', pathToFileURL(nodeStartModule()).href]
  const scriptChannel = reachesApp ? await openScriptChannel(answerScript, context.signal) : undefined
  const options = {
    cancelSignal: context.signal,
    cwd: cwd ?? workDir(chatId),
    env: { ...getWorkspaceConfig().nodeExecEnv, ...env },
    ...(input ? { input } : inputOf(context)),
    scriptChannel,
  }
  try {
    return await runNative(context, process.execPath, [...start, ...args], options, (finished) => commandResult(finished, 'node'))
  } catch (error) {
    scriptChannel?.close()
    throw error
  }
}

/** The shell's `node`. */
export function createNodeCommand(chatId: ChatId | typeof WINDOW_ID, answerScript?: AnswerScript): ShellCommand {
  return defineCommand(
    'node',
    async (args, context) => {
      const { env, hostCwd } = await resolveCommandContext(chatId, context)
      return execNode({ answerScript, args: hostPathArgs(args), chatId, context, cwd: hostCwd, env })
    },
    { acceptsPipeHandoff: true },
  )
}
