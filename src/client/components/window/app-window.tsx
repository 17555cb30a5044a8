import { api } from '../../lib/bridge-api.ts'
import { late } from '../late.tsx'
import { SetupHost } from '../setup/frame/setup-host.tsx'
import { SetupWindow } from './setup-window.tsx'
import { WorkspaceWindow } from './workspace-window.tsx'

const UpgradeScreen = late(async () => (await import('./upgrade-screen.tsx')).UpgradeScreen)

/** Placing the workspace's folder, or the end of its upgrade, loads the window anew, so what it loaded with decides. */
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
    </SetupWindow>
  ) : (
    <WorkspaceWindow />
  )
}
