/*
 * Brings a workspace's old layout to the current one and remembers what couldn't be done.
 * `settleLayout` deals with the projects folder, the app folders and then the tasks, and joins the
 * reports of these steps into one result. The layout version is written only if no app folder or
 * chat record was left. Tasks that failed don't prevent that, but are listed in the marks.
 * `tryLeftTasks` takes that list and sends the tasks that are due through the same `settleTasks`.
 */
import { rmSync } from 'node:fs'
import path from 'node:path'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { fileStamp } from '../chat-records/chat-folder.ts'
import { readEntries } from '../entries.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import {
  EXTERNAL_BROWSER_TMP_DIR_NAME,
  LEGACY_DB_FILE_NAME,
  LEGACY_TASK_DB_FILE_NAME,
  PROJECTS_DIR_NAME,
  TASKS_DIR_NAME,
} from '../old-names.ts'
import { emptyReport, joinedReports } from '../report.ts'
import { moveAppFoldersIntoDataDir } from './app-folders.ts'
import { createMover, type Mover } from './moving.ts'
import { moveLegacyOutputsToFiles } from './outputs.ts'
import { migrateLegacyProjectsDir, setAsideLegacyProjectsDir, stageLegacyProjectsDir, takeOutBetaProjects } from './projects-of-1x.ts'
import { splitChatRecords } from './split-records.ts'
import { LAYOUT_VERSION, nothingSwept, type LeftTask, type Sweeping, type SweptLayout } from './sweep.ts'
import { migrateLegacyTasks } from './tasks/adopt.ts'
import { normalizeTasks } from './tasks/normalize.ts'
import { renameChatDatabases } from './tasks/store-names.ts'

/** Does the actual upgrade of the layout. `hasTasks` is set if version 1's tasks were never moved out of its projects folder. */
export async function settleLayout(given: Sweeping, hasTasks: boolean): Promise<SweptLayout> {
  const { marks, old, rootDir } = given
  const mover = createMover(rootDir)
  const tasks = path.join(rootDir, TASKS_DIR_NAME)
  // Must be read before tasks are moved in from the projects folder, because those aren't in `old`
  // either and would count as newer. With `a` in `old`, `a` and `b` in the folder and `c` moved in
  // afterwards, `newer` holds `b`, so `a` and `c` are settled.
  const newer = new Set(readEntries(tasks).filter((name) => !old.includes(path.join(tasks, name))))
  if (old.includes(path.join(rootDir, PROJECTS_DIR_NAME))) stageLegacyProjectsDir(rootDir, mover)
  const betaProjects = takeOutBetaProjects(given, mover, hasTasks)
  const ofTasks = emptyReport()
  const moved = hasTasks ? migrateLegacyProjectsDir(rootDir, ofTasks) : { movedTaskCount: 0, conflictedTaskIds: [] }
  // A task that couldn't be moved yet must not be set aside with what is left beside the projects.
  const setAsideTheRest = () =>
    ofTasks.left.length + betaProjects.left.length ? emptyReport() : setAsideLegacyProjectsDir(given, mover, hasTasks)
  // Must come before the mark is written. Later contents of this folder belong to the betas.
  const leftByTasks = hasTasks ? setAsideTheRest() : emptyReport()
  // A task whose name was taken doesn't hold back this mark, because it is in `conflictedTaskIds`.
  // A move that failed is in `ofTasks.left` and does.
  if (hasTasks && !ofTasks.left.length) marks.write({ legacyProjectsMigrated: true })

  const appFolders = moveAppFoldersIntoDataDir(given, mover)
  const named = await renameChatDatabases(given, mover)
  const settled = await settleTasks(given, mover, new Set(readEntries(tasks).filter((name) => !newer.has(name))))
  const leftOfProjects = setAsideTheRest()
  rmSync(path.join(workspaceLayout(rootDir).dataDir, EXTERNAL_BROWSER_TMP_DIR_NAME), { recursive: true, force: true })

  const swept: SweptLayout = {
    ...moved,
    ...settled,
    appFolders: joinedReports(betaProjects, ofTasks, leftByTasks, appFolders, leftOfProjects),
    chatRecords: joinedReports(named, settled.chatRecords),
  }
  if (!isSweptAgain(swept)) {
    marks.write({ layoutVersion: LAYOUT_VERSION, leftTasks: leftTasksOf(swept, rootDir) })
    const told = new Set(swept.legacyTasks.left.map(({ where }) => where))
    const left = readEntries(tasks).map((name) => path.join(tasks, name))
    swept.legacyTasks.done.push(...left.filter((place) => !told.has(place)).map((place) => `left ${place}, which is no task of a person's`))
  }
  return swept
}

const isSweptAgain = ({ appFolders, chatRecords }: SweptLayout) => appFolders.left.length + chatRecords.left.length > 0

/** Tries again what earlier launches couldn't bring over from version 1. */
export async function tryLeftTasks(given: Sweeping, left: readonly LeftTask[]): Promise<SweptLayout> {
  const { marks, rootDir } = given
  // Only damaged tasks have a stamp. While their database files are unchanged they are not tried
  // again; tasks without a stamp are always due.
  const isSame = ({ at, stamp }: LeftTask) => stamp !== undefined && stamp === stampOf(path.join(rootDir, at))
  const same = left.filter(isSame)
  const due = left.filter((each) => !isSame(each))
  // `tasks/trip` gives `trip`. A path in another folder gives no name, but still counts as due.
  const names = new Set(due.map(({ at }) => at.split(path.sep)).flatMap(([folder, name]) => (folder === TASKS_DIR_NAME ? [name] : [])))
  const swept: SweptLayout = { ...nothingSwept(), ...(due.length && (await settleTasks(given, createMover(rootDir), names))) }
  // Replaces the whole list, so the tasks that weren't tried must be included to keep their
  // stamps.
  if (due.length) marks.write({ leftTasks: [...same, ...leftTasksOf(swept, rootDir)], ...(isSweptAgain(swept) && { layoutVersion: 0 }) })
  // Added after the marks are written. Otherwise `leftTasksOf` would list these tasks a second
  // time, without a stamp because they aren't in `damaged`.
  swept.legacyTasks.left.push(...same.map(({ at, reason }) => ({ where: path.join(rootDir, at), reason })))
  return swept
}

const leftTasksOf = ({ legacyTasks: { damaged, left } }: SweptLayout, rootDir: string): LeftTask[] =>
  left.map(({ reason, where }) => ({
    at: path.relative(rootDir, where),
    reason,
    ...(damaged.includes(where) && { stamp: stampOf(where) }),
  }))

/** Identifies the current versions of a task's database and the log beside it. */
const stampOf = (task: string) =>
  [LEGACY_TASK_DB_FILE_NAME, LEGACY_DB_FILE_NAME]
    .flatMap((name) => ['', '-wal'].map((suffix) => fileStamp(path.join(task, PRIVATE_FOLDER_NAME, name + suffix)) ?? ''))
    .join(' ')

/** Makes chats of version 1's tasks, or only of those with these names, and separates each chat's records from its work. */
async function settleTasks(given: Sweeping, mover: Mover, only?: ReadonlySet<string>) {
  const { rootDir } = given
  const shaped = emptyReport()
  const removedBrowserProfileCloneCount = await normalizeTasks({ mover, only, report: shaped, rootDir })
  const legacyTasks = await migrateLegacyTasks(given, mover, only)
  removeEmptyFolder(path.join(rootDir, TASKS_DIR_NAME))
  const split = await splitChatRecords(given, mover)
  // Skips tasks that have no chat folder yet, so it has to come after `migrateLegacyTasks`.
  const outputs = await moveLegacyOutputsToFiles(given, mover)
  // The joined report is spread last to replace the one in `legacyTasks`, whose counts and
  // `damaged` are kept.
  return {
    removedBrowserProfileCloneCount,
    legacyTasks: { ...legacyTasks, ...joinedReports(shaped, legacyTasks) },
    chatRecords: joinedReports(split, outputs),
  }
}
