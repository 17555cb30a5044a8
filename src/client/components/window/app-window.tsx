import { api } from '../../lib/bridge-api.ts'
import { late } from '../late.tsx'
import { SetupWindow } from './setup-window.tsx'
import { WorkspaceWindow } from './workspace-window.tsx'

const LostFolderPage = late(async () => (await import('../setup/lost-folder-page.tsx')).LostFolderPage)

/** Placing the workspace's folder loads the window anew, so what it loaded with decides. */
export function AppWindow() {
  const facts = api?.initialSetupState?.facts
  if (facts?.hasWorkspace !== false) return <WorkspaceWindow />
  return <SetupWindow>{facts.lostFolder !== null && <LostFolderPage />}</SetupWindow>
}
