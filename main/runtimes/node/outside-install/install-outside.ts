import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runPnpmCommand, runPnpmOutsideSandbox, type PnpmResult } from '../../node-runs.ts'
import { pnpmStore } from '../../../shell/environment/node-tools-env.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { withLentStore } from '../project/lent-store.ts'
import { modulesRecord } from '../project/modules-record.ts'
import type { OutsidePlan } from './outside-plan.ts'

/** pnpm's own name in its registry. */
const PNPM_NAME = 'pnpm'

type InstallResult = Pick<PnpmResult, 'exitCode' | 'stderr' | 'stdout'>
type Run = {
  chatId: ChatId
  env: Record<string, string | undefined>
  plan: OutsidePlan
  /** For pnpm, in the form of variables. */
  settings?: Record<string, string>
  signal?: AbortSignal | undefined
}

/** Installs outside the sandbox, and then runs the packages' own scripts inside it. Call it within `aloneIn`. */
export const installOutside = (run: Run): Promise<InstallResult> =>
  withLentStore(run.plan.project, installStore(), (layout) => install({ ...run, settings: { ...run.settings, ...layout } }))

async function install({ chatId, env, plan: { args, project }, settings, signal }: Run): Promise<InstallResult> {
  const runs: InstallResult[] = [await runPnpmOutsideSandbox(args, project, signal, settings)]
  if (runs[0].exitCode === 0 && modulesRecord(project).pendingBuilds.length > 0) {
    const rebuild = { args: ['rebuild', '--pending'], cwd: project, pnpmConfig: { ...settings, ...installedProjectConfig(project) } }
    runs.push(await runPnpmCommand({ ...rebuild, chatId, env, ...(signal && { signal }) }))
  }
  const { ignoredBuilds } = modulesRecord(project)
  const result = combined(runs)
  if (ignoredBuilds.length === 0) return result
  const told = `Ignored build scripts: ${ignoredBuilds.join(', ')}.\nRun "${PNPM_NAME} approve-builds" to pick which dependencies should be allowed to run scripts.\n`
  return { ...result, stdout: `${result.stdout}${result.stdout && !result.stdout.endsWith('\n') ? '\n' : ''}${told}` }
}

/** If a run failed, it was the last one. */
const combined = (runs: readonly InstallResult[]): InstallResult => ({
  exitCode: runs.at(-1)?.exitCode ?? 1,
  stderr: runs.map(({ stderr }) => stderr).join(''),
  stdout: runs.map(({ stdout }) => stdout).join(''),
})

/** Chats can read this store but not change it. */
export const installStore = () => pnpmStore({ caches: runtimeLayout(getWorkspaceConfig().runtimeDir).installCaches })

/** Settings that let pnpm work inside the sandbox on a project that was installed outside, although its store is read-only there. */
export function installedProjectConfig(project: string): Record<string, string> {
  const { storeDir } = modulesRecord(project)
  if (storeDir === undefined || !isAtOrIn(installStore(), storeDir)) return {}
  return { pnpm_config_frozen_store: 'true', pnpm_config_side_effects_cache: 'false', pnpm_config_store_dir: installStore() }
}
