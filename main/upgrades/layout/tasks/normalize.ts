import { rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { CHAT_FOLDER_NAMES, PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { entryExists, freeEntryName, isDirectorySync, isFolderBelow, readDirs } from '../../entries.ts'
import type { UpgradeFacts } from '../../facts.ts'
import { removeEmptyFolder } from '../../move-entries.ts'
import {
  BROWSER_PROFILE_CLONE_PREFIX,
  LEGACY_ATTACHMENT_DIR_NAMES,
  LEGACY_DB_FILE_NAME,
  LEGACY_PROJECT_ID,
  LEGACY_STATE_FILE_NAME,
  LEGACY_TASK_DB_FILE_NAME,
  ROOT_SETTINGS_FILE_NAMES,
  SETTINGS_FILE_NAME,
  TASK_STATE_FILE_NAME,
  TASK_WORK_DIR_NAME,
  TASKS_DIR_NAME,
} from '../../old-names.ts'
import { pause } from '../../pause.ts'
import type { UpgradeReport } from '../../report.ts'
import { attempt, mergeDirInto, type Mover } from '../moving.ts'
import { emptyStoresDir, taskSettingsDir } from '../set-aside.ts'
import { foldWorkspacePackageGlobs } from './package-globs.ts'
import { freeStoreName, moveStore } from './stores.ts'

/** Returns when a task started and was last used, judged by its files. */
type ObservedTimes = (task: string) => { createdAt: Date; lastActivityAt: Date } | undefined

type Normalizing = Pick<UpgradeFacts, 'rootDir'> & {
  mover: Mover
  report: UpgradeReport
  observedTaskTimestamps?: ObservedTimes
  only?: ReadonlySet<string>
}

/**
 * Earlier builds kept tasks in several formats. Converts each to the latest of these. Returns how many copies of browser profiles were
 * deleted.
 */
export async function normalizeTasks({ observedTaskTimestamps = observedTimes, only, ...of }: Normalizing): Promise<number> {
  const tasks = path.join(of.rootDir, TASKS_DIR_NAME)
  let removed = 0
  for (const name of readDirs(tasks).filter((each) => only?.has(each) ?? true)) {
    await pause()
    const folder = path.join(tasks, name)
    attempt(of.report, folder, () => {
      const task = { ...of, folder, name, own: path.join(folder, PRIVATE_FOLDER_NAME) }
      normalizePrivateFiles(task)
      for (const settings of ROOT_SETTINGS_FILE_NAMES) {
        if (entryExists(path.join(folder, settings))) foldSettingsFile(path.join(folder, settings), task)
      }
      foldTaskStateFile(task)
      stampTaskTimestamps(task.own, observedTaskTimestamps(folder))
      for (const old of LEGACY_ATTACHMENT_DIR_NAMES) {
        const from = path.join(folder, old)
        if (isDirectorySync(from)) mergeDirInto(from, path.join(folder, CHAT_FOLDER_NAMES.attachments), of.mover, name, of.report)
      }
      removed += removeBrowserProfileClones(folder)
      foldTaskWorkDir(task)
    })
  }
  return removed
}

type Task = Pick<Normalizing, 'mover' | 'report' | 'rootDir'> & { folder: string; name: string; own: string }

function normalizePrivateFiles({ mover, name, own, report, rootDir }: Task) {
  if (!isDirectorySync(own)) return
  const [old, store] = [path.join(own, LEGACY_DB_FILE_NAME), path.join(own, LEGACY_TASK_DB_FILE_NAME)]
  // Make sure that no empty store takes this name, because it would hide the whole conversation.
  const isFree = !entryExists(store) || (entryExists(old) && freeStoreName(store, old, emptyStoresDir(rootDir, name), mover, report))
  if (isFree && entryExists(old)) moveStore(old, store, mover)
  const [oldState, state] = [path.join(own, LEGACY_STATE_FILE_NAME), path.join(own, TASK_STATE_FILE_NAME)]
  if (entryExists(oldState) && !entryExists(state)) mover.move(oldState, state)
}

/** Adds settings from a file that the oldest builds kept beside the task's private folder, and sets that file aside. */
function foldSettingsFile(from: string, { mover, name, own, report, rootDir }: Task) {
  const to = path.join(own, SETTINGS_FILE_NAME)
  const [old, current] = [readJsonRecordSync(from), readJsonRecordSync(to)]
  if (old.kind !== 'read' || current.kind === 'unreadable') {
    report.done.push(`${name}: left ${from} beside ${to}, one of which could not be read`)
    return
  }
  const held = current.kind === 'read' ? current.record : {}
  const keys = Object.keys(old.record).filter((key) => !Object.hasOwn(held, key))
  const folder = taskSettingsDir(rootDir, name)
  const aside = path.join(folder, freeEntryName(folder, path.basename(from)))
  attempt(report, from, () => {
    if (keys.length) updateJsonRecordSync(to, () => Object.fromEntries(keys.map((key) => [key, old.record[key]])))
    mover.move(from, aside)
    report.done.push(
      keys.length
        ? `${name}: took ${keys.join(', ')} from ${from} into ${to}, and set it aside in ${aside}`
        : `${name}: set aside ${from}, which held nothing ${to} does not, in ${aside}`,
    )
  })
}

/** Moves what the task's page remembered into its settings, from which later steps take it. */
function foldTaskStateFile({ mover, name, own, report, rootDir }: Task) {
  const from = path.join(own, TASK_STATE_FILE_NAME)
  const to = path.join(own, SETTINGS_FILE_NAME)
  const [state, settings] = [readJsonRecordSync(from), readJsonRecordSync(to)]
  if (state.kind === 'missing') return
  if (state.kind === 'unreadable' || settings.kind === 'unreadable') {
    report.done.push(`${name}: left ${from} beside ${to}, one of which could not be read`)
    return
  }
  updateJsonRecordSync(to, (held) => ('state' in held ? undefined : { state: state.record }))
  const folder = taskSettingsDir(rootDir, name)
  mover.move(from, path.join(folder, freeEntryName(folder, TASK_STATE_FILE_NAME)))
}

/**
 * Stores a task's times, because the chat list took them from its database. With the current time instead, all tasks would have the same
 * one, and their order would be lost.
 */
function stampTaskTimestamps(own: string, observed: ReturnType<ObservedTimes>) {
  const file = path.join(own, SETTINGS_FILE_NAME)
  const read = readJsonRecordSync(file)
  if (read.kind !== 'read' || !observed) return
  const { createdAt, id, lastActivityAt } = read.record
  if ((typeof id === 'string' && LEGACY_PROJECT_ID.test(id)) || (createdAt !== undefined && lastActivityAt !== undefined)) return
  updateJsonRecordSync(file, (held) => ({
    createdAt: held.createdAt ?? observed.createdAt.toISOString(),
    lastActivityAt: held.lastActivityAt ?? observed.lastActivityAt.toISOString(),
  }))
}

const observedTimes: ObservedTimes = (task) => {
  for (const place of [path.join(task, PRIVATE_FOLDER_NAME, LEGACY_TASK_DB_FILE_NAME), task]) {
    const stats = statSync(place, { throwIfNoEntry: false })
    // Some file systems don't store when a file was created.
    if (stats) return { createdAt: stats.birthtimeMs > 0 ? stats.birthtime : stats.mtime, lastActivityAt: stats.mtime }
  }
  return undefined
}

function removeBrowserProfileClones(task: string): number {
  const folder = path.join(task, TASK_WORK_DIR_NAME, 'tmp')
  if (!isFolderBelow(task, [TASK_WORK_DIR_NAME, 'tmp'])) return 0
  const clones = readDirs(folder).filter((name) => name.startsWith(BROWSER_PROFILE_CLONE_PREFIX))
  for (const name of clones) rmSync(path.join(folder, name), { recursive: true })
  return clones.length
}

/** The files of a package folder, in the order in which they are moved. */
const PACKAGE_ENTRIES = ['node_modules', 'pnpm-lock.yaml', 'pnpm-workspace.yaml', 'package.json']

/**
 * Moves a chat's installed packages to the top of its work folder. Version 1 kept them in `work`. Everything else stays there, because
 * messages refer to it by that path.
 */
function foldTaskWorkDir({ folder, mover }: Task) {
  const work = path.join(folder, TASK_WORK_DIR_NAME)
  if (!isDirectorySync(work)) return
  const present = PACKAGE_ENTRIES.filter((name) => entryExists(path.join(work, name)))
  if (present.some((name) => entryExists(path.join(folder, name)))) return
  for (const name of present) {
    if (name === 'pnpm-workspace.yaml') foldWorkspacePackageGlobs(path.join(work, name))
    mover.move(path.join(work, name), path.join(folder, name))
  }
  removeEmptyFolder(work)
}
