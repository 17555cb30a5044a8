import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { hasWorkspaceIdentity, populateWorkspace } from '../workspaces/identity.ts'
import { settleFolders } from '../workspaces/opening/settle-folders.ts'
import { DEFAULT_WORKSPACE_ID, defaultWorkspacePath } from '../workspaces/registry/registry.ts'
import { getWorkspaceRun, placeRun } from '../workspaces/run.ts'

/**
 * Where nobody is asked for a folder, the first workspace begins in the app's own, until the person moves it. A workspace whose
 * folder went missing is no first one: an empty one in its place would look as if the chats were lost.
 */
export function placeInAppData(): void {
  const run = getWorkspaceRun()
  if (run.kind !== 'unplaced' || run.lost || run.id !== DEFAULT_WORKSPACE_ID) return
  const userDataDir = getUserDataDir()
  const folder = defaultWorkspacePath(userDataDir)
  mkdirSync(folder, { recursive: true })
  if (!hasWorkspaceIdentity(folder)) populateWorkspace({ color: 'gray', dir: folder, name: path.basename(folder) })
  placeRun(settleFolders({ userDataDir, workspace: { id: run.id, isDefault: true, path: folder, pinned: false } }))
}
