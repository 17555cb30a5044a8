import type { CaptureException } from '@tesselwick/shared/logger.ts'

/**
 * What this package needs to know about the open workspace. The main process has a larger configuration, which includes these fields, and
 * passes that.
 */
export type WorkspaceConfig = {
  appVersion: string
  /** The device id under which this process writes to the workspace. */
  deviceId: string
  /** The workspace's folder, as chosen by the person. */
  rootDir: string
  /** The folder with the chats' records, inside the workspace's data folder. */
  chatsDir: string
  /** The folder with this computer's own data about the workspace. It never leaves the computer. */
  workspaceMachineDir: string
  /** The chats' work folders on this computer. */
  workFoldersDir: string
  /** The path of the workspace's database. If missing, no database is used. */
  workspaceDbFile?: string
  captureException: CaptureException
  /** Whether the person allows this computer to keep a log of requests to models. Allowed if missing. */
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

/** Call this once when the workspace opens. Tests and the shell's worker set their own configuration. */
export function setWorkspaceConfig(config: WorkspaceConfig | undefined): void {
  current = config
}
