import type { OldThings } from './old-things.ts'
import type { Move } from './stored-paths.ts'

/** The facts that every step of the upgrades gets. Steps use no globals, so that tests can simulate another computer, time or system. */
export type UpgradeFacts = {
  rootDir: string
  /** The folder with this computer's data about the workspace. */
  machineDir: string
  /** Contains each chat's work folder, by the chat's id. */
  workFoldersDir: string
  /** The log of the person's actions on this computer, for all workspaces. */
  activityDir?: string
  /** The Files folder in the workspace's output folder. */
  filesDir: string
  /** The device id under which this launch writes records. */
  deviceId: string
  /** Whether the workspace is in the app's own data, and not in a folder that the person picked. */
  inAppData: boolean
  /** Whether the workspace is the person's own on this computer: it is in the app's data, or this computer knew it before this launch. */
  isTrusted: boolean
  /**
   * Whether permissions and approvals in the workspace are taken over by this computer. This happens only once, and again only if it was
   * interrupted.
   */
  takesRights: boolean
  /** Whether this computer had no permission settings for the workspace when the launch began. */
  isFirstTimeHere: boolean
  /** Tells what an earlier version left in places where agents can write. */
  old: OldThings
  appVersion: string
  /**
   * Call this before moving anything to which the app may have stored paths. If the launch is killed, the next one can then update these.
   */
  noteMoves: (moves: readonly Move[]) => void
  /** Updates the paths that the app stored after their files have moved. Returns lines for the log. */
  rewriteStoredPaths: (moves: readonly Move[]) => string[]
  /** Moves a file or folder to the system's trash. */
  trash: (place: string) => Promise<void>
  now: () => number
}
