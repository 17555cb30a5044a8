import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { parse } from 'yaml'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runPnpmCommand, runPnpmOutsideSandbox, type PnpmResult } from '../../node-runs.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { changesPackages, outsideArgs } from './outside-args.ts'
import type { OutsidePlan } from './outside-plan.ts'

/** pnpm's own name in its registry. */
const PNPM_NAME = 'pnpm'

type InstallResult = Pick<PnpmResult, 'exitCode' | 'stderr' | 'stdout'>
type Run = { chatId: ChatId; env: Record<string, string | undefined>; plan: OutsidePlan; signal?: AbortSignal | undefined }

/** Installs outside the sandbox, and then runs the packages' own scripts inside it. */
export async function installOutside({ chatId, env, plan: { args, project }, signal }: Run): Promise<InstallResult> {
  const runs: InstallResult[] = []
  const runOutside = async (wanted: readonly string[]) => {
    const result = await runPnpmOutsideSandbox(wanted, project, signal)
    runs.push(result)
    return result.exitCode === 0
  }
  const reinstall = needsInstallFirst(args, project, installStore()) ? outsideArgs(['install'], project) : undefined
  if (reinstall && !(await runOutside(reinstall))) return combined(runs)
  if ((await runOutside(args)) && modulesManifest(project).pendingBuilds.length > 0) {
    const rebuild = { args: ['rebuild', '--pending'], cwd: project, pnpmConfig: installedProjectConfig(project) }
    runs.push(await runPnpmCommand({ ...rebuild, chatId, env, ...(signal && { signal }) }))
  }
  const { ignoredBuilds } = modulesManifest(project)
  const result = combined(runs)
  if (ignoredBuilds.length === 0) return result
  const told = `Ignored build scripts: ${ignoredBuilds.join(', ')}.\nRun "${PNPM_NAME} approve-builds" to pick which dependencies should be allowed to run scripts.\n`
  return { ...result, stdout: `${result.stdout}${result.stdout && !result.stdout.endsWith('\n') ? '\n' : ''}${told}` }
}

/**
 * Whether everything has to be reinstalled first. pnpm adds nothing to a project that is linked to another store, such as another chat's.
 */
export function needsInstallFirst(args: readonly string[], project: string, store: string): boolean {
  const { storeDir } = modulesManifest(project)
  return changesPackages(args) && storeDir !== undefined && !isAtOrIn(store, storeDir)
}

/** If a run failed, it was the last one. */
const combined = (runs: readonly InstallResult[]): InstallResult => ({
  exitCode: runs.at(-1)?.exitCode ?? 1,
  stderr: runs.map(({ stderr }) => stderr).join(''),
  stdout: runs.map(({ stdout }) => stdout).join(''),
})

/** Chats can read this store but not change it. */
const installStore = () => path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).installCaches, 'pnpm-store')

/** Settings that let pnpm work inside the sandbox on a project that was installed outside, although its store is read-only there. */
export function installedProjectConfig(project: string): Record<string, string> {
  const { storeDir } = modulesManifest(project)
  if (storeDir === undefined || !isAtOrIn(installStore(), storeDir)) return {}
  return { pnpm_config_frozen_store: 'true', pnpm_config_side_effects_cache: 'false', pnpm_config_store_dir: installStore() }
}

const texts = z
  .array(z.unknown())
  .catch([])
  .transform((values) => values.filter((value) => typeof value === 'string'))
const ModulesSchema = z.object({ ignoredBuilds: texts, pendingBuilds: texts, storeDir: z.string().optional().catch(undefined) })

/** pnpm's record of a project's modules. */
export function modulesManifest(project: string): z.infer<typeof ModulesSchema> {
  const file = path.join(project, 'node_modules', '.modules.yaml')
  try {
    if (lstatSync(file).isFile()) return ModulesSchema.parse(parse(readWholeNow(file).toString(), { maxAliasCount: 0 }))
  } catch {
    // Nothing is installed, or pnpm itself will report what is wrong.
  }
  return { ignoredBuilds: [], pendingBuilds: [] }
}
