/*
 * Gathers the configuration of the resolved workspace in one object: paths, the programs that ship
 * with the app, platform abilities and callbacks. Paths and the choice of the uv program are
 * settled when the object is built. Preferences and the desktop's abilities are looked up in
 * callbacks instead, so they follow later changes. Entries for one platform are spread in
 * conditionally, so elsewhere their keys are absent rather than undefined.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { refuseMounted } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { withReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { MAC_APPS_SERVER } from '../../apps/mac-apps/mac-apps.ts'
import { createAppsConfig } from '../../apps/stores/apps-config.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { pathForOthers } from '../../file-versions/for-others.ts'
import { macHelperBinPath } from '../../base/mac/mac-pieces.ts'
import { thisMac } from '../../base/mac/mac-services.ts'
import { credentialsRefused, refreshExpiredCredentials } from '../../providers/accounts/start-accounts.ts'
import { platformWorkspaceServices } from '../../platform/workspace-services.ts'
import { getAIProviderConfigs } from '../../providers/configurations/configurations.ts'
import { diskModelCache } from '../../providers/model-lists/model-cache.ts'
import { diskModelRoutes } from '../../providers/model-routes.ts'
import { PNPM_SCRIPT } from '../../shell/environment/pnpm-script.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { getDesktop } from '../desktop.ts'
import { APP_VERSION } from '../launch/build.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { isWithin } from '../workspaces/folder-checks/path-key.ts'
import { getMachinePreferences, getWorkspacePreferences } from '../workspaces/preferences.ts'
import { readRegistry } from '../workspaces/registry/registry.ts'
import { getResolvedWorkspace } from '../workspaces/run.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

/**
 * Where the files that ship with the app are. They lie at the top of the project, whether the app runs from its build or from its sources.
 */
export const RESOURCES = path.resolve(import.meta.dirname, import.meta.filename.endsWith('.ts') ? '../../../resources' : '../../resources')

/**
 * Returns where the app's own files are. For an AppImage this is its file, because the path inside it changes with every launch. For the
 * browser it is the whole folder.
 */
function appPlaces(uvBinPath: string): string[] {
  // Variables that aren't set drop out, because `flatMap` flattens the empty array put in their
  // place. With neither set, three places remain: the folder around the resources, the running
  // executable and uv.
  const { APPIMAGE, TESSELWICK_BROWSER } = process.env
  const browser = TESSELWICK_BROWSER && path.dirname(TESSELWICK_BROWSER)
  return [path.dirname(RESOURCES), process.execPath, uvBinPath, APPIMAGE, browser].flatMap((place) => place || [])
}

/** Returns the workspace's configuration, which every room of the main process uses. */
export function workspaceConfigFor(deviceId: DeviceId): WorkspaceConfig {
  const { id, machineDir, path: rootDir, workFoldersDir } = getResolvedWorkspace()
  const userDataDir = getUserDataDir()
  // This workspace is recognised by its id, not its path. Workspaces that `isWithin` matches with
  // the user data folder are left out as well, so `otherWorkspaces` isn't the whole registry.
  const others = readRegistry(userDataDir).workspaces.filter((other) => other.id !== id && !isWithin(userDataDir, other.path))
  const runtimeDir = path.join(userDataDir, 'runtime')
  const { bin } = runtimeLayout(runtimeDir)
  const uvName = process.platform === 'win32' ? 'uv.exe' : 'uv'
  const shippedUv = path.join(RESOURCES, 'uv', uvName)
  // The variable wins, then the shipped program if it exists, then the one in the runtime folder.
  // That last path is given without a check, so nothing may be there yet.
  const uvBinPath = process.env['TESSELWICK_UV'] || (existsSync(shippedUv) ? shippedUv : path.join(bin, uvName))
  return {
    appVersion: APP_VERSION,
    deviceId,
    rootDir,
    chatsDir: workspaceLayout(rootDir).chatsDir,
    workspaceMachineDir: machineDir,
    workFoldersDir,
    workspaceDbFile: path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.database),
    captureException: captureFor('workspace'),
    userDataDir,
    runtimeDir,
    registryDir: path.join(RESOURCES, 'registry'),
    systemSkillsDir: path.join(RESOURCES, 'registry/skills'),
    appPlaces: appPlaces(uvBinPath),
    otherWorkspaces: others.map((other) => other.path),
    uvBinPath,
    pnpmBinPath: PNPM_SCRIPT ?? path.join(bin, 'pnpm'),
    ...(macHelperBinPath !== undefined && { macHelperBinPath }),
    ...(process.platform === 'darwin' && { macAppAccess: thisMac.macAppAccess, macAppsServer: MAC_APPS_SERVER }),
    ...(process.platform === 'win32' && { mxcExecPath: path.join(RESOURCES, 'mxc/wxc-exec.exe') }),
    nodeExecEnv: {},
    nativeSandbox: true,
    // Read at each call, so a changed preference counts without building the configuration again.
    programsWithoutSandbox: () => getMachinePreferences().get('runProgramsWithoutSandbox'),
    // A preference that was never set counts as yes; only an explicit `false` turns the offer off.
    mayOfferFeedback: () => getWorkspacePreferences().get('offerFeedback') !== false,
    // `real` is what gets checked for mounts, while `at` is what goes to the trash. The check has
    // to come first, since the move can't be prevented afterwards.
    async trashItem({ at, real }) {
      const { system } = getDesktop().capabilities
      if (!system) throw new Error('There is no trash here')
      // Emptying the trash would delete what is on that disk.
      refuseMounted(real)
      // The trash first writes a note about it.
      await withReserve(at, async () => unwrap(await system.trash([at])))
    },
    // All paths are translated before the clipboard is touched. If one translation rejects,
    // nothing is copied, rather than a part of the files.
    async copyFiles(paths) {
      const { system } = getDesktop().capabilities
      if (!system) throw new Error('There is no clipboard here')
      unwrap(await system.copyFiles(await Promise.all(paths.map((file) => pathForOthers(file)))))
    },
    getAIProviderConfigs,
    refreshExpiredCredentials,
    credentialsRefused,
    modelCache: diskModelCache,
    modelRoutes: diskModelRoutes,
    ...platformWorkspaceServices,
    apps: createAppsConfig(),
  }
}
