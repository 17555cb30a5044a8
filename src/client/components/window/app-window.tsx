import { api } from '../../lib/bridge-api.ts'
import { SetupHost } from '../setup/frame/setup-host.tsx'
import { SetupWindow } from './setup-window.tsx'
import { WorkspaceWindow } from './workspace-window.tsx'

/** Placing the workspace's folder loads the window anew, so what it loaded with decides. */
export const AppWindow = () =>
  api?.initialSetupState?.facts.hasWorkspace === false ? (
    <SetupWindow>
      <SetupHost />
    </SetupWindow>
  ) : (
    <WorkspaceWindow />
  )
