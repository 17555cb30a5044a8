import type { Logger } from '@tesselwick/shared/logger.ts'
import type { OpenedWorkspace } from '../run.ts'
import type { ResolvedWorkspace } from './choice.ts'

/**
 * What opening a workspace needs from the upgrades of workspaces that earlier builds wrote. A launch
 * without them opens workspaces of this build's format. Steps that answer a list of lines never throw:
 * the lines are for the log.
 */
export type WorkspaceUpgrades = {
  migrateMachineSettings(given: { userDataDir: string }): string[]
  migrateWorkspaceSettings(given: { packaged: boolean; userDataDir: string; workspace: ResolvedWorkspace }): string[]
  /**
   * Brings this computer's part of the workspace into its machine folder; in place of `settleFolders`. Of a folder that came from
   * elsewhere (`isTrusted` is false), no rights become this computer's, and of one that is taken over nothing does.
   */
  settleMachineFolders(given: {
    isTakenOver: boolean
    isTrusted: boolean
    log: Logger
    userDataDir: string
    workspace: ResolvedWorkspace
    home?: string
  }): OpenedWorkspace
  /** Takes what lies beside the data folder along to the workspace's new folder. Copied things go into `aside` then. */
  moveTheRest(given: { done: string[]; from: string; to: string; aside?: string }): void
  /** Rewrites the paths that the app stored into folders that moved. */
  rewriteStoredPaths(given: { machineDir: string; moves: { from: string; to: string; isWhole?: boolean }[]; rootDir: string }): string[]
}
