import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { programSearchPath } from '../../../shell/launch/command-context.ts'
import { failureFrom, type FailureRecord } from '../../build-once.ts'
import { runPnpmCommand } from '../../node-runs.ts'
import { packageRegistry } from '../../../shell/environment/registry-settings.ts'
import type { ToolFolders } from '../../../shell/environment/tool-folders.ts'
import { getSkillPackageFingerprint } from '../package/package-fingerprint.ts'
import { copySkillFiles } from './copy-skill-files.ts'
import { BUILD_TIMEOUT_MS, CANCELLED, buildEnvironment, countedAsInstall, environmentDir } from './environment.ts'
import { shippedSkill } from './trusted-skill.ts'

type NodeEnvironment = { dir: string } | { error: FailureRecord }

/** Returns a copy of the skill with its packages beside its scripts, where Node.js finds them. An abort ends only this wait. */
export const ensureNodeEnvironment = (chatId: ChatId, signal: AbortSignal | undefined, skillDir: string): Promise<NodeEnvironment> =>
  untilAborted(ensureHere(chatId, skillDir), signal, () => ({ error: CANCELLED }))

async function ensureHere(chatId: ChatId, skillDir: string): Promise<NodeEnvironment> {
  try {
    const isShipped = shippedSkill(skillDir)
    const currentTarget = async () => environmentDir(isShipped, ['node', await getSkillPackageFingerprint(skillDir)])
    const target = await currentTarget()
    const error = await buildEnvironment({
      target,
      isUsable: (folder) => existsSync(path.join(folder, 'node_modules')),
      build: (folder, tools) => countedAsInstall(skillDir, () => buildNodeEnvironment(chatId, skillDir, folder, tools)),
      currentTarget,
      registry: packageRegistry(),
    })
    return error ? { error } : { dir: target }
  } catch (error) {
    return { error: failureFrom(error) }
  }
}

const BUILD_SETTINGS = {
  // Whoever needs the skill waits for it. By default, pnpm gives up only after more than a minute.
  pnpm_config_fetch_retries: '1',
  pnpm_config_fetch_retry_mintimeout: '1000',
  // Copies packages instead of linking them to a cache, since a linked file changes together with the cache.
  pnpm_config_enable_global_virtual_store: 'false',
  pnpm_config_package_import_method: 'clone-or-copy',
}

async function buildNodeEnvironment(
  chatId: ChatId,
  skillDir: string,
  folder: string,
  tools: ToolFolders,
): Promise<FailureRecord | undefined> {
  const failure = await copySkillFiles(chatId, skillDir, folder)
  if (failure) return failure
  const { exitCode, stderr, stdout } = await runPnpmCommand({
    args: ['install', '--prod', '--frozen-lockfile'],
    chatId,
    cwd: folder,
    env: { PATH: programSearchPath({}) },
    pnpmConfig: BUILD_SETTINGS,
    signal: AbortSignal.timeout(BUILD_TIMEOUT_MS),
    buildFolders: tools,
    writable: [folder],
  })
  if (exitCode !== 0) return { exitCode, output: stdout + stderr }
  // pnpm doesn't create this folder for a skill without packages.
  await mkdir(path.join(folder, 'node_modules'), { recursive: true })
  return undefined
}
