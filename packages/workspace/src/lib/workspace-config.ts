import type { CaptureException } from '@tesselwick/shared/logger.ts'

/**
 * What the workspace library reads of the open workspace. The process that runs it knows more (see
 * the main process's own configuration) and hands over the same object.
 */
export type WorkspaceConfig = {
  appVersion: string
  /** The id under which this launch writes into the workspace. */
  deviceId: string
  /** The workspace's folder, the one the person chose. */
  rootDir: string
  /** The folder of the chats' records, below the workspace's data folder. */
  chatsDir: string
  /** This computer's own folder for the workspace; it never leaves the computer. */
  workspaceMachineDir: string
  /** The chats' work folders on this computer. */
  workFoldersDir: string
  /** The workspace database; a place below the machine folder when absent. */
  workspaceDbFile?: string
  captureException: CaptureException
  /** Whether the person lets this computer keep what was asked of models; it does where nobody says. */
  mayKeepHistory?: () => boolean
}

let current: WorkspaceConfig | undefined

export function hasWorkspaceConfig(): boolean {
  return current !== undefined
}

export function getWorkspaceConfig(): WorkspaceConfig {
  if (!current) throw new Error('No workspace is open')
  return current
}

/** Called once when the workspace opens; tests and the shell's worker set their own. */
export function setWorkspaceConfig(config: WorkspaceConfig | undefined): void {
  current = config
}
