import type { Logger } from '@tesselwick/shared/logger.ts'
import type { moveTheRest } from '../../../upgrades/move-the-rest.ts'
import type { OpenedWorkspace } from '../run.ts'
import type { ResolvedWorkspace } from './choice.ts'

/**
 * What opening a workspace needs in order to upgrade those of earlier builds. Without it, a launch can only open workspaces in this build's
 * format. Steps that return lines for the log never throw.
 */
export type WorkspaceUpgrades = {
  migrateMachineSettings(given: { userDataDir: string }): string[]
  migrateWorkspaceSettings(given: { packaged: boolean; userDataDir: string; workspace: ResolvedWorkspace }): string[]
  /**
   * Moves this computer's part of the workspace into its machine folder. Used instead of `settleFolders`. If the folder came from elsewhere
   * (`isTrusted` is false), its permissions aren't taken over. If `isTakenOver` is set, this has been done before.
   */
  settleMachineFolders(given: {
    isTakenOver: boolean
    isTrusted: boolean
    log: Logger
    userDataDir: string
    workspace: ResolvedWorkspace
    home?: string
  }): OpenedWorkspace
  /** Moves what is beside the data folder to the workspace's new folder, and returns what it couldn't. */
  moveTheRest: typeof moveTheRest
  /** Updates the paths that the app has stored, after folders have moved. */
  rewriteStoredPaths(given: { machineDir: string; moves: { from: string; to: string; isWhole?: boolean }[]; rootDir: string }): string[]
}
