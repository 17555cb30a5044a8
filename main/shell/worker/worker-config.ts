import type { CaptureException } from '@tesselwick/shared/logger.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'

/** The settings of the open workspace that code in the shell's worker uses. */
const WORKER_CONFIG_KEYS = [
  'appPlaces',
  'chatsDir',
  'macHelperBinPath',
  'mxcExecPath',
  'nativeSandbox',
  'nodeExecEnv',
  'otherWorkspaces',
  'outputDir',
  'pnpmBinPath',
  'programsWithoutSandbox',
  'registryDir',
  'rootDir',
  'runtimeDir',
  'seatbeltHelperPath',
  'systemSkillsDir',
  'tempFolders',
  'userDataDir',
  'uutilsDir',
  'uutilsOutsideSandbox',
  'uvBinPath',
  'workFoldersDir',
  'workspaceMachineDir',
] as const satisfies (keyof WorkspaceConfig)[]

type WorkerConfig = Pick<WorkspaceConfig, (typeof WORKER_CONFIG_KEYS)[number]>
/** These settings as plain data, because functions can't be sent to another thread. */
export type SentConfig = Partial<Omit<WorkerConfig, 'programsWithoutSandbox'> & { programsWithoutSandbox: boolean }>

export function sentConfig(config: WorkspaceConfig): SentConfig {
  const entries = WORKER_CONFIG_KEYS.flatMap((key) => {
    const value = key === 'programsWithoutSandbox' ? (config.programsWithoutSandbox?.() ?? false) : config[key]
    return value === undefined ? [] : [[key, value]]
  })
  return Object.fromEntries(entries) as SentConfig
}

/** The workspace's settings in the worker. Reading a setting that wasn't sent throws, so that no code relies on a missing one. */
export function workerConfig({ programsWithoutSandbox = false, ...sent }: SentConfig, captureException: CaptureException): WorkspaceConfig {
  const known: Record<string, unknown> = { ...sent, captureException, programsWithoutSandbox: () => programsWithoutSandbox }
  const mayBeAbsent = new Set<string>([...WORKER_CONFIG_KEYS, 'then'])
  return new Proxy(known, {
    get(target, key) {
      if (typeof key === 'symbol' || Object.hasOwn(target, key) || mayBeAbsent.has(key)) return Reflect.get(target, key) as unknown
      throw new Error(`Workspace config "${key}" is not available in the bash worker.`)
    },
  }) as unknown as WorkspaceConfig
}
