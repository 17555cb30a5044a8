import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { recordProgramStart } from '../shell/command-runs.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import type { NativeReach } from '../base/turns/call-context.ts'
import { filterShellOutput, maskCredentials } from '../shell/output/filter-shell-output.ts'
import { watchingProgramsOf } from '../shell/commands/git/made-repositories.ts'
import { launchNative, type ProgramStart, type StartedProgram } from '../shell/launch/launch-native.ts'
import { readToEnd } from '../shell/launch/run-native.ts'
import { chatNativeReach } from '../shell/paths/session-layout.ts'
import { gitSubprocessEnv } from '../shell/environment/git-isolation.ts'
import { nodeToolsEnv } from '../shell/environment/node-tools-env.ts'
import { runtimeLayout } from '../base/runtime-layout.ts'
import { chatTools, ownHome, toolFoldersEnv, type ToolFolders } from '../shell/environment/tool-folders.ts'

type Environment = Record<string, string | undefined>

type NodeRunOptions = Partial<Pick<ProgramStart, 'env' | 'signal' | 'stdin' | 'stderr' | 'stdout'>>

/** Runs a script with the app's own Node.js, without access to the person's git settings. Without a `reach`, nothing restricts it. */
function runNodeForChat(
  chatId: ChatId,
  script: string,
  args: readonly string[],
  { env = {}, ...options }: NodeRunOptions = {},
  cwd: string = workDir(chatId),
  reach?: NativeReach,
): Promise<StartedProgram> {
  return launchNative({
    stdout: 'read',
    stderr: 'read',
    ...options,
    program: process.execPath,
    args: [script.startsWith('file:') ? fileURLToPath(script) : script, ...args],
    cwd,
    env: { ...env, ...gitSubprocessEnv(env), ...getWorkspaceConfig().nodeExecEnv },
    reach: reach ?? null,
  })
}

export type PnpmResult = { command: string; exitCode: number; stdout: string; stderr: string }

export type PnpmRun = {
  args: readonly string[]
  chatId: ChatId
  cwd: string
  env?: Environment
  /** Used instead of the chat's own folders for builds that every chat will use. */
  buildFolders?: ToolFolders
  pnpmConfig?: Environment
  pnpmLogLevel?: 'error'
  signal?: AbortSignal
  input?: string
  writable?: string[]
}

/** Runs the app's pnpm in the chat's sandbox. */
export async function runPnpmCommand(run: PnpmRun): Promise<PnpmResult> {
  const { args, buildFolders, chatId, cwd, env = {}, input, pnpmConfig, pnpmLogLevel, signal, writable = [] } = run
  const { pnpmBinPath } = getWorkspaceConfig()
  const reach = await chatNativeReach({ chatId })
  const widened = reach && {
    ...reach,
    readOnly: [...reach.readOnly, ...(buildFolders ? [buildFolders.config] : [])],
    readWrite: [...reach.readWrite, ...(buildFolders ? [buildFolders.caches] : []), ...writable],
  }
  const pnpmEnv = pnpmEnvironment({ env, pnpmConfig, pnpmLogLevel, tools: buildFolders ?? chatTools(chatId) })
  const options = { env: pnpmEnv, signal, stdin: input === undefined ? undefined : Buffer.from(input) }
  return watchingProgramsOf(chatId, () => pnpmResult(args, runNodeForChat(chatId, pnpmBinPath, args, options, cwd, widened)))
}

type PnpmSettings = Pick<PnpmRun, 'env' | 'pnpmConfig' | 'pnpmLogLevel'> & { tools: ToolFolders }

export function pnpmEnvironment({ env, pnpmConfig, pnpmLogLevel, tools }: PnpmSettings): Environment {
  return {
    ...env,
    ...ownHome(),
    ...toolFoldersEnv(tools),
    ...nodeToolsEnv(tools),
    ...compileCacheIn(tools.caches),
    pnpm_config_reporter: 'append-only',
    ...(pnpmLogLevel && { pnpm_config_loglevel: pnpmLogLevel }),
    ...pnpmConfig,
  }
}

/** pnpm caches its compiled code, by default in the temporary folder. A chat could replace it with another program there. */
const compileCacheIn = (caches: string) => ({ NODE_COMPILE_CACHE: path.join(caches, 'node-compile') })

const SYSTEM_PATH = process.platform === 'win32' ? 'C:\\Windows\\System32;C:\\Windows' : '/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin'

function outsidePnpmEnv(): Environment {
  const { nodeExecEnv, runtimeDir } = getWorkspaceConfig()
  const { buildConfig: config, installCaches: caches } = runtimeLayout(runtimeDir)
  return {
    PATH: SYSTEM_PATH,
    ...nodeToolsEnv({ caches, config }),
    ...compileCacheIn(caches),
    ...nodeExecEnv,
  }
}

/** Runs the app's pnpm without a sandbox, for the few installs that are allowed to. */
export async function runPnpmOutsideSandbox(
  args: readonly string[],
  cwd: string,
  signal?: AbortSignal,
  settings?: Environment,
): Promise<PnpmResult> {
  recordProgramStart(process.execPath, 'skipped')
  const program = { program: process.execPath, args: [getWorkspaceConfig().pnpmBinPath, ...args] }
  const env = { ...outsidePnpmEnv(), ...settings }
  return pnpmResult(args, launchNative({ ...program, cwd, env, reach: null, signal, stdout: 'read', stderr: 'read' }))
}

/** Waits until pnpm and everything that it started has ended. */
export async function pnpmResult(args: readonly string[], started: Promise<StartedProgram>): Promise<PnpmResult> {
  const { end, stderr, stdout } = await readToEnd(await started)
  return {
    command: ['pnpm', ...args].join(' '),
    exitCode: end.exitCode ?? 1,
    stdout: told(stdout.bytes.toString('utf8')),
    stderr: told(stderr || (end.shortMessage ?? '')),
  }
}

/** Some runs belong to no command of the shell. Their output is kept in records and shown to the person. */
const told = (output: string) => maskCredentials(filterShellOutput(output))
