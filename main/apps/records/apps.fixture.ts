import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'

/** Opens an empty workspace for apps in this process. Opened again, the same folder acts as another computer of the workspace. */
export function openAppsForTest({
  rootDir = mkdtempSync(path.join(tmpdir(), 'apps-')),
  ...given
}: Partial<WorkspaceConfig> = {}): WorkspaceConfig {
  mkdirSync(workspaceLayout(rootDir).dataDir, { recursive: true })
  const config = {
    deviceId: newDeviceId(),
    rootDir,
    registryDir: path.join(rootDir, 'registry'),
    userDataDir: path.join(rootDir, 'user-data'),
    workspaceMachineDir: path.join(rootDir, 'machine'),
    ...given,
  } as WorkspaceConfig
  setWorkspaceConfig(config)
  return config
}
