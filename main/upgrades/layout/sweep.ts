import { readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import { MOVED_ENTRY_NAMES, TASKS_DIR_NAME } from '../old-names.ts'
import type { LegacyTasks } from './tasks/adopt.ts'

/** The layout that this build reads. */
export const LAYOUT_VERSION = 10

type Marks = { layoutVersion: number; legacyProjectsMigrated: boolean }

export const isLaidOut = ({ layoutVersion, legacyProjectsMigrated }: Marks) => legacyProjectsMigrated && layoutVersion === LAYOUT_VERSION

/**
 * Whether a workspace that comes into a folder before its sweep was done can be swept there: what the person has in that folder must not
 * be taken for the app's.
 */
export const canLayOutIn = (folder: string, marks: Marks): boolean =>
  !isLaidOut(marks) && !readEntries(folder).some((name) => name === TASKS_DIR_NAME || MOVED_ENTRY_NAMES.includes(name))

export type Sweeping = Omit<UpgradeFacts, 'appVersion' | 'inAppData' | 'isFirstTimeHere' | 'isTrusted' | 'now' | 'trash'> & {
  /** How far the workspace's folders were brought up to date, and the way to say so. */
  marks: { read: () => Marks; write: (change: Partial<Marks>) => void }
  /** Hears how many tasks of 1.x are done, of how many chats there will be. */
  onProgress?: (done: number, all: number) => void
}

export type SweptLayout = {
  movedTaskCount: number
  /** Tasks whose name another task had. They are set aside. */
  conflictedTaskIds: string[]
  removedBrowserProfileCloneCount: number
  appFolders: UpgradeReport
  legacyTasks: LegacyTasks
  chatRecords: UpgradeReport
}

const nothingSwept = (): SweptLayout => ({
  movedTaskCount: 0,
  conflictedTaskIds: [],
  removedBrowserProfileCloneCount: 0,
  appFolders: emptyReport(),
  legacyTasks: { adoptedCount: 0, emptyCount: 0, leftOver: 0, leftTasks: 0, projectCount: 0, unreadable: [], done: [] },
  chatRecords: emptyReport(),
})

/**
 * Brings a workspace in the app's data from the layouts of 1.x and of the betas into this build's, before anything of it is open. It can
 * be cut short anywhere: what is left is found again by the next launch. Once all of it is done, it reads two marks and nothing else.
 */
export async function migrateWorkspaceLayout(given: Sweeping): Promise<SweptLayout> {
  const marks = given.marks.read()
  if (isLaidOut(marks)) return nothingSwept()
  const { settleLayout } = await import('./settle-layout.ts')
  return settleLayout(given, !marks.legacyProjectsMigrated)
}
