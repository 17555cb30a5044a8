import { mkdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { PRIVATE_FOLDER_NAME, PROJECT_FILE_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { PROJECT_ID_FILE_NAME } from '../../projects/projects/project.ts'
import { entryExists, freeEntryName, isDirectorySync, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder, renameRetrying } from '../move-entries.ts'
import {
  INSTRUCTIONS_FILE_NAME,
  LEGACY_DB_FILE_NAME,
  LEGACY_PROJECT_ID,
  LEGACY_TASK_DB_FILE_NAME,
  PROJECT_INSTRUCTIONS_FILE_NAME,
  PROJECTS_DIR_NAME,
  SETTINGS_FILE_NAME,
  TASKS_DIR_NAME,
  TOPIC_FILE_NAME,
} from '../old-names.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import type { Move } from '../stored-paths.ts'
import { attempt, mergeDirInto, type Mover } from './moving.ts'
import { freePlace } from './set-aside.ts'

// Version 1 kept the person's tasks and projects together in `projects` at the top of the workspace. On a disk that ignores case, this
// build's projects folder has the same name. So the old folder is moved away before anything reads it.

/** Returns where version 1's `projects` folder is kept until it has been processed. */
export const legacyProjectsDir = (rootDir: string): string => path.join(workspaceLayout(rootDir).dataDir, 'projects-of-1.x')
/** Returns where the remainder of that folder goes. */
export const setAsideProjectsDir = (rootDir: string): string => path.join(workspaceLayout(rootDir).setAsideDir, PROJECTS_DIR_NAME)

/** Returns the id if the folder is a project of version 1. */
export function legacyProjectId(folder: string): string | undefined {
  const read = readJsonRecordSync(path.join(folder, PRIVATE_FOLDER_NAME, SETTINGS_FILE_NAME))
  const id = read.kind === 'read' ? read.record.id : undefined
  return typeof id === 'string' && LEGACY_PROJECT_ID.test(id) ? id : undefined
}
const isProjectFolder = (folder: string) => legacyProjectId(folder) !== undefined

export function stageLegacyProjectsDir(rootDir: string, mover: Mover): void {
  const from = path.join(rootDir, PROJECTS_DIR_NAME)
  if (!readEntries(rootDir).includes(PROJECTS_DIR_NAME) || !isDirectorySync(from)) return
  const staged = legacyProjectsDir(rootDir)
  if (entryExists(staged)) mergeDirInto(from, staged, mover, PROJECTS_DIR_NAME, emptyReport())
  else mover.move(from, staged)
}

/** Files that identify the betas' projects. */
const BETA_PROJECT_FILES: ReadonlySet<string> = new Set([PROJECT_FILE_NAME, PROJECT_ID_FILE_NAME, TOPIC_FILE_NAME, INSTRUCTIONS_FILE_NAME])

/**
 * Moves the betas' projects out of their folder of the same name, to where the data folder keeps projects. A later step moves them to the
 * person. `hasTasks` is set if version 1's tasks may still be among them.
 */
export function takeOutBetaProjects(
  { noteMoves, rewriteStoredPaths, rootDir }: Pick<UpgradeFacts, 'noteMoves' | 'rewriteStoredPaths' | 'rootDir'>,
  mover: Mover,
  hasTasks: boolean,
): UpgradeReport {
  const report = emptyReport()
  const staged = legacyProjectsDir(rootDir)
  const hidden = path.join(workspaceLayout(rootDir).dataDir, PROJECTS_DIR_NAME)
  const moves: Move[] = []
  for (const name of readEntries(staged)) {
    const from = path.join(staged, name)
    if (isFileManagerRecord(name)) continue
    attempt(report, from, () => {
      if (!isBetaProject(from, hasTasks)) return
      const to = path.join(hidden, freeEntryName(hidden, name))
      const move = { from: path.join(rootDir, PROJECTS_DIR_NAME, name), to }
      noteMoves([move])
      mover.move(from, to)
      moves.push(move)
      report.done.push(`moved ${from} to ${to}`)
    })
  }
  if (moves.length) report.done.push(...rewriteStoredPaths(moves))
  return report
}

/** Also true for other files among the projects, once there can't be any tasks among them. */
function isBetaProject(folder: string, hasTasks: boolean): boolean {
  if (!isDirectorySync(folder)) return !hasTasks
  const own = path.join(folder, PRIVATE_FOLDER_NAME)
  if ([LEGACY_DB_FILE_NAME, LEGACY_TASK_DB_FILE_NAME].some((name) => entryExists(path.join(own, name)))) return false
  // A project that continues one of version 1 has its id, so they can only be told apart by the names of their files.
  const names = readEntries(folder)
  if (names.some((name) => BETA_PROJECT_FILES.has(name))) return !names.includes(PROJECT_INSTRUCTIONS_FILE_NAME)
  return !hasTasks && !entryExists(own)
}

type MovedTasks = {
  movedTaskCount: number
  /** Tasks whose name was already taken by another task. */
  conflictedTaskIds: string[]
}

/** Moves version 1's tasks to `tasks`, except for those that the report says were left. */
export function migrateLegacyProjectsDir(rootDir: string, report: UpgradeReport): MovedTasks {
  const staged = legacyProjectsDir(rootDir)
  const moved: MovedTasks = { movedTaskCount: 0, conflictedTaskIds: [] }
  if (!isDirectorySync(staged)) return moved
  const tasks = path.join(rootDir, TASKS_DIR_NAME)
  mkdirSync(tasks, { recursive: true })
  for (const name of readDirs(staged)) {
    const from = path.join(staged, name)
    if (isProjectFolder(from)) continue
    if (entryExists(path.join(tasks, name))) moved.conflictedTaskIds.push(name)
    else if (attempt(report, from, () => renameRetrying(from, path.join(tasks, name)))) moved.movedTaskCount++
  }
  removeEmptyFolder(staged)
  return moved
}

/**
 * Sets aside what is left beside version 1's projects. These projects stay until they have been converted. A beta's project that couldn't
 * be moved stays until the next launch.
 */
export function setAsideLegacyProjectsDir(
  { noteMoves, rewriteStoredPaths, rootDir }: Pick<UpgradeFacts, 'noteMoves' | 'rewriteStoredPaths' | 'rootDir'>,
  mover: Mover,
  hasTasks: boolean,
): UpgradeReport {
  const report = emptyReport()
  const staged = legacyProjectsDir(rootDir)
  if (!isDirectorySync(staged)) return report
  const aside = setAsideProjectsDir(rootDir)
  for (const name of readEntries(staged).filter(isFileManagerRecord)) rmSync(path.join(staged, name), { force: true })
  const isAwaited = (folder: string) => isProjectFolder(folder) || isBetaProject(folder, hasTasks)
  const left = readEntries(staged).filter((name) => !isAwaited(path.join(staged, name)))
  const moves = left.length ? [{ from: path.join(rootDir, PROJECTS_DIR_NAME), to: aside }] : []
  if (moves.length) noteMoves(moves)
  for (const name of left) {
    const from = path.join(staged, name)
    attempt(report, from, () => {
      const to = freePlace(aside, name)
      mover.move(from, to)
      report.done.push(`set aside ${from} in ${to}`)
    })
  }
  removeEmptyFolder(staged)
  if (moves.length) report.done.push(...rewriteStoredPaths(moves))
  return report
}
