import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { pnpmEnvironment, type PnpmRun } from '../../node-runs.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import type { ShellCommandContext, ShellCommandResult } from '../../../shell/contracts.ts'
import { commandResult } from '../../../shell/launch/command-result.ts'
import { programInput, runNative } from '../../../shell/launch/run-native.ts'

type AppPnpmRun = Pick<PnpmRun, 'args' | 'chatId' | 'cwd' | 'env' | 'pnpmConfig' | 'pnpmLogLevel'>

/** Runs the app's pnpm for a shell command, as a part of its pipeline and with the access of the call. */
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
    ...programInput(context),
  }
  return runNative(context, process.execPath, [pnpmBinPath, ...args], options, (finished) => report(commandResult(finished, 'pnpm')))
}
