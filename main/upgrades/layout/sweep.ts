import { rmSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { EXTERNAL_BROWSER_TMP_DIR_NAME, TASKS_DIR_NAME } from '../old-names.ts'
import { emptyReport, joinedReports, type UpgradeReport } from '../report.ts'
import { moveAppFoldersIntoDataDir } from './app-folders.ts'
import { createMover } from './moving.ts'
import { moveLegacyOutputsToFiles } from './outputs.ts'
import { migrateLegacyProjectsDir, setAsideLegacyProjectsDir, stageLegacyProjectsDir, takeOutBetaProjects } from './projects-of-1x.ts'
import { splitChatRecords } from './split-records.ts'
import { migrateLegacyTasks, type LegacyTasks } from './tasks/adopt.ts'
import { normalizeTasks } from './tasks/normalize.ts'
import { renameChatDatabases } from './tasks/store-names.ts'

/** The layout that this build reads. */
export const LAYOUT_VERSION = 10

type Marks = { layoutVersion: number; legacyProjectsMigrated: boolean }

export type Sweeping = Omit<UpgradeFacts, 'appVersion' | 'inAppData' | 'isFirstTimeHere' | 'now' | 'trash'> & {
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
  legacyTasks: { adoptedCount: 0, emptyCount: 0, leftOver: 0, projectCount: 0, unreadable: [], done: [] },
  chatRecords: emptyReport(),
})

/**
 * Brings a workspace in the app's data from the layouts of 1.x and of the betas into this build's, before anything of it is open. It can
 * be cut short anywhere: what is left is found again by the next launch. Once all of it is done, it reads two marks and nothing else.
 */
export async function migrateWorkspaceLayout(given: Sweeping): Promise<SweptLayout> {
  const { marks, rootDir } = given
  const { layoutVersion, legacyProjectsMigrated } = marks.read()
  const hasTasks = !legacyProjectsMigrated
  if (!hasTasks && layoutVersion === LAYOUT_VERSION) return nothingSwept()

  const mover = createMover(rootDir)
  stageLegacyProjectsDir(rootDir, mover)
  const betaProjects = takeOutBetaProjects(given, mover, hasTasks)
  const moved = hasTasks ? migrateLegacyProjectsDir(rootDir) : { movedTaskCount: 0, conflictedTaskIds: [] }
  if (hasTasks) marks.write({ legacyProjectsMigrated: true })

  const appFolders = moveAppFoldersIntoDataDir(given, mover)
  const named = await renameChatDatabases(given, mover)
  const shaped = emptyReport()
  const removedBrowserProfileCloneCount = await normalizeTasks({ mover, report: shaped, rootDir })
  const legacyTasks = await migrateLegacyTasks(given, mover)
  const leftOfProjects = setAsideLegacyProjectsDir(given, mover)
  const tasks = path.join(rootDir, TASKS_DIR_NAME)
  removeEmptyFolder(tasks)
  const split = await splitChatRecords(given, mover)
  const outputs = await moveLegacyOutputsToFiles(given, mover)
  rmSync(path.join(workspaceLayout(rootDir).dataDir, EXTERNAL_BROWSER_TMP_DIR_NAME), { recursive: true, force: true })

  const swept: SweptLayout = {
    ...moved,
    removedBrowserProfileCloneCount,
    appFolders: joinedReports(betaProjects, appFolders, leftOfProjects),
    legacyTasks,
    chatRecords: joinedReports(named, shaped, split, outputs),
  }
  const isDone = !swept.appFolders.failed && !legacyTasks.leftOver && !swept.chatRecords.failed
  if (isDone) {
    marks.write({ layoutVersion: LAYOUT_VERSION })
    const told = new Set(legacyTasks.unreadable)
    const left = readEntries(tasks).map((name) => path.join(tasks, name))
    legacyTasks.done.push(...left.filter((place) => !told.has(place)).map((place) => `left ${place}, which is no task of a person's`))
  }
  return swept
}
