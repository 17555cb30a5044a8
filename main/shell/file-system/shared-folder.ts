import { holdWithin, type HeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import type { FolderOperation } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { buildWorkspaceFsLayout } from '../paths/layout.ts'
import { pathRefusal } from '../paths/refusals.ts'
import { shellPath } from '../paths/spelling.ts'

// In the workspace's own folders, such as those of memories and projects, agents write as well as the app.

/** Whether every agent may read or write there itself. Until a workspace is open, none is at work. */
export function isOpenToAgents(place: string, operation: FolderOperation): boolean {
  if (!hasWorkspaceConfig()) return true
  const layout = buildWorkspaceFsLayout({ chatHostRoot: workDir(WINDOW_ID), folders: {}, rules: chatRules({ chatId: WINDOW_ID }) })
  return pathRefusal(layout, shellPath(place), operation) === undefined
}

/** Holds such a folder for what the app writes in it. A link on the way, which an agent can have made, leads only to where agents write. */
export const holdShared = (rootDir: string, folder: string, { make = false } = {}): HeldFolder =>
  holdWithin(rootDir, folder, { make, mayLead: (real) => isOpenToAgents(real, 'write') })
