import type { Move } from './stored-paths.ts'

/**
 * What every step of the upgrades is told. None reads a global, so that a test can be another computer, another moment or another
 * system.
 */
export type UpgradeFacts = {
  /** The workspace folder. */
  rootDir: string
  /** What this computer keeps of the workspace. */
  machineDir: string
  /** Holds each chat's work folder, by the chat's id. */
  workFoldersDir: string
  /** What the person did on this computer, whichever workspace was open. */
  activityDir?: string
  /** The Files folder of the workspace's output folder. */
  filesDir: string
  /** As whom this launch writes records. */
  deviceId: string
  /** Whether the workspace lies in the app's own data, and not in a folder that the person picked. */
  inAppData: boolean
  /** Whether the workspace is the person's own here: it lies in the app's data, or this computer knew it before this launch. */
  isTrusted: boolean
  /** Whether what such a workspace says of rights and approvals becomes this computer's. It does once, and again only if that was cut off. */
  takesRights: boolean
  /** Whether this computer had no permission settings for the workspace when the launch began. */
  isFirstTimeHere: boolean
  appVersion: string
  /** Told before things move of which the app may have stored paths: a launch that is killed leaves these to the next. */
  noteMoves: (moves: readonly Move[]) => void
  /** Writes the paths that the app stored where their files and folders went, and answers lines for the log. */
  rewriteStoredPaths: (moves: readonly Move[]) => string[]
  /** Sends a file or folder to the system's trash. */
  trash: (place: string) => Promise<void>
  now: () => number
}
