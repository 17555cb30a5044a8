import type { Dirent } from 'node:fs'
import { readdirSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdWithin, type JudgedFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import type { FolderOperation } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { buildWorkspaceFsLayout } from '../paths/layout.ts'
import { pathRefusal } from '../paths/refusals.ts'
import { shellPath } from '../paths/spelling.ts'

// Agents can write in the workspace's own folders too, such as those for memories and projects.

/** Whether every agent may read or write a place. Also true before a workspace is open, when no agent is running. */
export function isOpenToAgents(place: string, operation: FolderOperation): boolean {
  if (!hasWorkspaceConfig()) return true
  const layout = buildWorkspaceFsLayout({ chatHostRoot: workDir(WINDOW_ID), folders: {}, rules: chatRules({ chatId: WINDOW_ID }) })
  return pathRefusal(layout, shellPath(place), operation) === undefined
}

/**
 * Opens such a folder for writing by the app. An agent may have created a link on the way, so links are followed only to places where
 * agents can write.
 */
export const holdShared = (rootDir: string, folder: string, { make = false } = {}): JudgedFolder =>
  holdWithin(rootDir, folder, { make, mayLead: (real) => isOpenToAgents(real, 'write') })

/** The entries of such a folder, for agents to be told of. None if it is missing, or is a link to where agents may not look. */
export function sharedEntries(rootDir: string, folder: string): Dirent[] {
  try {
    using held = holdWithin(rootDir, folder, { mayLead: (real) => isOpenToAgents(real, 'list') })
    return readdirSync(held, { withFileTypes: true })
  } catch {
    return []
  }
}
