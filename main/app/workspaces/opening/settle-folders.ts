import type { Logger } from '@tesselwick/shared/logger.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { claimWorkFolders } from '../../../upgrades/machine-folder/claim-work-folders.ts'
import { readOwner } from '../machine-folder.ts'
import type { OpenedWorkspace } from '../run.ts'
import type { ResolvedWorkspace } from './choice.ts'
import { settleWorkspace } from './settle.ts'

type Settling = {
  userDataDir: string
  workspace: ResolvedWorkspace
  home?: string
  log: Pick<Logger, 'info'>
  /** Called with the machine folder once it belongs to the workspace. */
  beforeWorkFolders?: (machineDir: string) => void
}

/** Prepares the workspace's machine folder and the folder for its chats' work, whose name is stored in the machine folder. */
export function settleFolders(given: Settling): OpenedWorkspace {
  const { beforeWorkFolders, home, log, workspace } = given
  const machineDir = settleWorkspace(given)
  beforeWorkFolders?.(machineDir)
  const { done, workFoldersDir } = claimWorkFolders({
    chatsDir: workspaceLayout(workspace.path).chatsDir,
    label: () => workspace.id,
    machineDir,
    workspaceId: () => readOwner(machineDir) ?? '',
    ...(home !== undefined && { home }),
  })
  for (const line of done) log.info(`Work folders: ${line}`)
  return { ...workspace, machineDir, workFoldersDir }
}
