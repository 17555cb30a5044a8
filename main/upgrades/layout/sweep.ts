import { readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import { MOVED_ENTRY_NAMES, TASKS_DIR_NAME } from '../old-names.ts'
import type { LegacyTasks } from './tasks/adopt.ts'

/** The version of the workspace's layout that this build reads. */
export const LAYOUT_VERSION = 10

export type Marks = {
  layoutVersion: number
  legacyProjectsMigrated: boolean
  /** What couldn't be brought over from version 1. Only this is tried again. */
  leftTasks?: LeftTask[]
}
export type LeftTask = {
  /** Its path in the workspace. */
  at: string
  reason: string
  /** Identifies a damaged database, which is read again only after it has changed. */
  stamp?: string
}

/** Whether all folders are where this build reads them. Some tasks of version 1 may still be left. */
export const hasCurrentLayout = ({ layoutVersion, legacyProjectsMigrated }: Marks) =>
  legacyProjectsMigrated && layoutVersion === LAYOUT_VERSION

export const isLaidOut = (marks: Marks) => hasCurrentLayout(marks) && !marks.leftTasks?.length

/**
 * Whether a workspace with an unfinished upgrade can be moved into this folder and upgraded there. The person's files in it must not be
 * mistaken for the app's.
 */
export const canLayOutIn = (folder: string, marks: Marks): boolean =>
  !isLaidOut(marks) && !readEntries(folder).some((name) => name === TASKS_DIR_NAME || MOVED_ENTRY_NAMES.includes(name))

export type Sweeping = Omit<UpgradeFacts, 'appVersion' | 'inAppData' | 'isFirstTimeHere' | 'isTrusted' | 'now' | 'trash'> & {
  /** Reads and writes how far the workspace's folders have been upgraded. */
  marks: { read: () => Marks; write: (change: Partial<Marks>) => void }
  /** Why tasks of version 1 can't become chats now, if so. Everything else is still upgraded. */
  whyTasksWait?: string | undefined
  /** Called with the number of finished tasks of version 1, and the total number of chats that there will be. */
  onProgress?: (done: number, all: number) => void
}

export type SweptLayout = {
  movedTaskCount: number
  /** Tasks whose name was already taken by another task. They are set aside. */
  conflictedTaskIds: string[]
  removedBrowserProfileCloneCount: number
  appFolders: UpgradeReport
  legacyTasks: LegacyTasks
  chatRecords: UpgradeReport
}

export const nothingSwept = (): SweptLayout => ({
  movedTaskCount: 0,
  conflictedTaskIds: [],
  removedBrowserProfileCloneCount: 0,
  appFolders: emptyReport(),
  legacyTasks: { ...emptyReport(), adoptedCount: 0, damaged: [], emptyCount: 0, projectCount: 0 },
  chatRecords: emptyReport(),
})

/**
 * Upgrades a workspace in the app's data from the layouts of version 1 and the betas, before anything in it is open. If it is interrupted,
 * the next launch finds what is left. When everything is done, it only reads the marks.
 */
export async function migrateWorkspaceLayout(given: Sweeping): Promise<SweptLayout> {
  const marks = given.marks.read()
  if (isLaidOut(marks)) return nothingSwept()
  const { settleLayout, tryLeftTasks } = await import('./settle-layout.ts')
  return hasCurrentLayout(marks) ? tryLeftTasks(given, marks.leftTasks ?? []) : settleLayout(given, !marks.legacyProjectsMigrated)
}
