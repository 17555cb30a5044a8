/*
 * Connects the platform code to the app: its addresses and version, the system's settings and
 * region, the windows, and the keys folders of other workspaces. Most entries are functions, so
 * the window and registry lookups happen when they are called, not when this module loads.
 */
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { captureFor } from '../../base/capture-exception.ts'
import type { PlatformServices } from '../../platform/services.ts'
import { setDefaultModel } from '../../providers/default-model.ts'
import { getDesktop } from '../desktop.ts'
import { APP_VERSION, DEFAULT_PLATFORM_API, IS_DEVELOPMENT } from '../launch/build.ts'
import { platformApiBaseUrl, websiteBaseUrl } from '../launch/platform-api.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'
import { openExternal } from '../windows/page/open-external.ts'
import { systemRegion } from '../windows/page/system-region.ts'
import { workspaceMachineDirOf } from '../workspaces/machine-folder.ts'
import { readRegistry } from '../workspaces/registry/registry.ts'
import { workspaceKeysDir } from '../workspaces/run.ts'

export const servicesForPlatform: PlatformServices = {
  apiBaseUrl: platformApiBaseUrl,
  defaultApiBaseUrl: DEFAULT_PLATFORM_API,
  websiteBaseUrl: () => websiteBaseUrl(),
  appVersion: APP_VERSION,
  isPackaged: !IS_DEVELOPMENT,
  openExternal,
  systemCountry: () => systemRegion(),
  // Where the desktop has no system capability, this resolves without opening anything.
  async openSystemSettings(address) {
    const { system } = getDesktop().capabilities
    if (system) unwrap(await system.openAddress(address))
  },
  comeForward() {
    // Nobody waits for the windows here. The catch is needed because a rejection would otherwise
    // have no handler; it goes to captureFor instead.
    if (hasAppWindows()) getAppWindows().comeForward().catch(captureFor('windows'))
  },
  chooseDefaultModel: setDefaultModel,
  // With workspaces a, b and c in the registry and b running, this gives the keys folders of a and
  // c. The running one is dropped by comparing whole path strings, so both paths must be built the
  // same way. The folders may not exist, since nothing here looks at the disk.
  otherKeysDirs() {
    const userDataDir = getUserDataDir()
    const own = workspaceKeysDir()
    return readRegistry(userDataDir)
      .workspaces.map(({ id }) => path.join(workspaceMachineDirOf(userDataDir, id), WORKSPACE_MACHINE_ENTRIES.keys))
      .filter((keysDir) => keysDir !== own)
  },
}
