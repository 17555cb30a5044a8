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
  /** Called with the machine folder, once that is the workspace's. */
  beforeWorkFolders?: (machineDir: string) => void
}

/** Settles the workspace's machine folder and the folder of its chats' work, whose name the machine folder keeps. */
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
