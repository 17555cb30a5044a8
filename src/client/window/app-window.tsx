import { api } from '../common/base/bridge-api.ts'
import { late } from '../kit/ui/late.tsx'
import { SetupHost } from '../features/setup/frame/setup-host.tsx'
import { SetupWindow } from './setup-window.tsx'
import { WorkspaceWindow } from './workspace-window.tsx'

const SetupNotices = late(async () => (await import('../features/notices/setup-notices.tsx')).SetupNotices)
const UpgradeScreen = late(async () => (await import('./upgrade-screen.tsx')).UpgradeScreen)

/**
 * Chooses the window's first screen by the state at load time. Choosing a folder for the workspace and finishing its upgrade both reload
 * the window.
 */
export function AppWindow() {
  if (api?.isUpgrading)
    return (
      <SetupWindow>
        <UpgradeScreen />
      </SetupWindow>
    )
  return api?.initialSetupState?.facts.hasWorkspace === false ? (
    <SetupWindow>
      <SetupHost />
      <SetupNotices />
    </SetupWindow>
  ) : (
    <WorkspaceWindow />
  )
}
