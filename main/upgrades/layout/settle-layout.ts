import { rmSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { readEntries } from '../entries.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { EXTERNAL_BROWSER_TMP_DIR_NAME, TASKS_DIR_NAME } from '../old-names.ts'
import { emptyReport, joinedReports } from '../report.ts'
import { moveAppFoldersIntoDataDir } from './app-folders.ts'
import { createMover } from './moving.ts'
import { moveLegacyOutputsToFiles } from './outputs.ts'
import { migrateLegacyProjectsDir, setAsideLegacyProjectsDir, stageLegacyProjectsDir, takeOutBetaProjects } from './projects-of-1x.ts'
import { splitChatRecords } from './split-records.ts'
import { isSweptAgain, LAYOUT_VERSION, type Sweeping, type SweptLayout } from './sweep.ts'
import { migrateLegacyTasks } from './tasks/adopt.ts'
import { normalizeTasks } from './tasks/normalize.ts'
import { renameChatDatabases } from './tasks/store-names.ts'

/** Does the actual upgrade of the layout. `hasTasks` is set if version 1's tasks were never moved out of its projects folder. */
export async function settleLayout(given: Sweeping, hasTasks: boolean): Promise<SweptLayout> {
  const { marks, rootDir } = given
  const mover = createMover(rootDir)
  stageLegacyProjectsDir(rootDir, mover)
  const betaProjects = takeOutBetaProjects(given, mover, hasTasks)
  const moved = hasTasks ? migrateLegacyProjectsDir(rootDir) : { movedTaskCount: 0, conflictedTaskIds: [] }
  // Must come before the mark is written. Later contents of this folder belong to the betas.
  const leftByTasks = hasTasks ? setAsideLegacyProjectsDir(given, mover, hasTasks) : emptyReport()
  if (hasTasks) marks.write({ legacyProjectsMigrated: true })

  const appFolders = moveAppFoldersIntoDataDir(given, mover)
  const named = await renameChatDatabases(given, mover)
  const shaped = emptyReport()
  const removedBrowserProfileCloneCount = await normalizeTasks({ mover, report: shaped, rootDir })
  const legacyTasks = await migrateLegacyTasks(given, mover)
  const leftOfProjects = setAsideLegacyProjectsDir(given, mover, hasTasks)
  const tasks = path.join(rootDir, TASKS_DIR_NAME)
  removeEmptyFolder(tasks)
  const split = await splitChatRecords(given, mover)
  const outputs = await moveLegacyOutputsToFiles(given, mover)
  rmSync(path.join(workspaceLayout(rootDir).dataDir, EXTERNAL_BROWSER_TMP_DIR_NAME), { recursive: true, force: true })

  const swept: SweptLayout = {
    ...moved,
    removedBrowserProfileCloneCount,
    appFolders: joinedReports(betaProjects, leftByTasks, appFolders, leftOfProjects),
    legacyTasks,
    chatRecords: joinedReports(named, shaped, split, outputs),
  }
  if (!isSweptAgain(swept)) {
    marks.write({ layoutVersion: LAYOUT_VERSION })
    const told = new Set(legacyTasks.left.map(({ where }) => where))
    const left = readEntries(tasks).map((name) => path.join(tasks, name))
    legacyTasks.done.push(...left.filter((place) => !told.has(place)).map((place) => `left ${place}, which is no task of a person's`))
  }
  return swept
}
