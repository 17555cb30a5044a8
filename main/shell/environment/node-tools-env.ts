import { closeSync, lstatSync } from 'node:fs'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { mkdirSync, openSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { registrySettingsFile } from './registry-settings.ts'
import type { ToolFolders } from './tool-folders.ts'

type Folders = ToolFolders & {
  userConfig?: string
  /** A file with the registries to use instead of the public one. */
  registries?: string | undefined
}

/** Seven days in minutes. Most tampered packages are discovered by then. */
const MINIMUM_RELEASE_AGE = '10080'

/** Where pnpm keeps the packages that it has downloaded. */
export const pnpmStore = ({ caches }: Pick<ToolFolders, 'caches'>): string => path.join(caches, 'pnpm-store')

/** Restricts npm and pnpm to the app's folders, and creates the configuration files that they look for there. */
export function nodeToolsEnvIn({ caches, config, registries, userConfig }: Folders): Record<string, string> {
  // A sandbox can only open folders that exist, and programs inside can't create these.
  for (const folder of [caches, config]) mkdirSync(folder, { recursive: true })
  const inCaches = (name: string) => path.join(caches, name)
  const globalConfig = path.join(config, 'npmrc-global')
  const ownConfig = userConfig ?? path.join(config, 'npmrc')
  for (const file of userConfig ? [globalConfig] : [globalConfig, ownConfig]) ensureFile(file)
  return {
    PNPM_HOME: inCaches('pnpm-home'),
    npm_config_cache: inCaches('npm'),
    // For node-gyp. npm complains about each `npm_config_` that isn't its own.
    npm_package_config_node_gyp_devdir: inCaches('node-gyp'),
    npm_config_globalconfig: registries ?? globalConfig,
    npm_config_userconfig: ownConfig,
    pnpm_config_cache_dir: inCaches('pnpm'),
    pnpm_config_confirm_modules_purge: 'false',
    pnpm_config_dlx_cache_max_age: '259200',
    pnpm_config_global_bin_dir: inCaches('pnpm-global-bin'),
    pnpm_config_global_dir: inCaches('pnpm-global'),
    pnpm_config_globalconfig: registries ?? globalConfig,
    pnpm_config_init_package_manager: 'false',
    pnpm_config_minimum_release_age: MINIMUM_RELEASE_AGE,
    pnpm_config_npmrc_auth_file: registries ?? ownConfig,
    pnpm_config_state_dir: inCaches('pnpm-state'),
    pnpm_config_store_dir: pnpmStore({ caches }),
    pnpm_config_strict_dep_builds: 'false',
    pnpm_config_update_notifier: 'false',
    pnpm_config_userconfig: ownConfig,
    pnpm_config_verify_deps_before_run: 'false',
  }
}

/** Does the same with the registries from the person's own settings. */
export const nodeToolsEnv = (folders: ToolFolders): Record<string, string> =>
  nodeToolsEnvIn({ ...folders, registries: registrySettingsFile(getWorkspaceConfig().runtimeDir) })

/** Creates a file without opening an existing one. A chat could have put a link there, or a pipe that would block. */
function ensureFile(file: string) {
  if (lstatSync(file, { throwIfNoEntry: false })) return
  try {
    closeSync(openSync(file, 'wx', 0o600))
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error
  }
}
