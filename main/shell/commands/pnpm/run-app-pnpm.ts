import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { pnpmEnvironment, type PnpmRun } from '../../../runtimes/node-runs.ts'
import { chatTools } from '../../../runtimes/tool-folders.ts'
import type { ShellCommandContext, ShellCommandResult } from '../../contracts.ts'
import { commandResult } from '../../launch/command-result.ts'
import { inputOf, runNative } from '../../launch/run-native.ts'

type AppPnpmRun = Pick<PnpmRun, 'args' | 'chatId' | 'cwd' | 'env' | 'pnpmConfig' | 'pnpmLogLevel'>

/** Runs the app's pnpm for a command of the shell, joined to its neighbours in a pipeline and held to the call's reach. */
export function runAppPnpm(
  context: ShellCommandContext,
  { args, chatId, cwd, ...settings }: AppPnpmRun,
  report: (result: ShellCommandResult) => ShellCommandResult = (result) => result,
): Promise<ShellCommandResult> {
  const { nodeExecEnv, pnpmBinPath } = getWorkspaceConfig()
  const options = {
    cancelSignal: context.signal,
    cwd,
    env: { ...pnpmEnvironment({ ...settings, tools: chatTools(chatId) }), ...nodeExecEnv },
    ...inputOf(context),
  }
  return runNative(context, process.execPath, [pnpmBinPath, ...args], options, (finished) => report(commandResult(finished, 'pnpm')))
}
