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

/** When a task began and was last worked in, as its files tell. */
type ObservedTimes = (task: string) => { createdAt: Date; lastActivityAt: Date } | undefined

type Normalizing = Pick<UpgradeFacts, 'rootDir'> & { mover: Mover; report: UpgradeReport; observedTaskTimestamps?: ObservedTimes }

/** Builds before this one kept tasks in several shapes. Puts each into the last of them, and answers how many copies of browser profiles went. */
export async function normalizeTasks({ observedTaskTimestamps = observedTimes, ...of }: Normalizing): Promise<number> {
  const tasks = path.join(of.rootDir, TASKS_DIR_NAME)
  let removed = 0
  for (const name of readDirs(tasks)) {
    await pause()
    const folder = path.join(tasks, name)
    attempt(
      of.report,
      (error) => `could not put ${folder} in shape (${error}); left it there`,
      () => {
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
      },
    )
  }
  return removed
}

type Task = Pick<Normalizing, 'mover' | 'report' | 'rootDir'> & { folder: string; name: string; own: string }

function normalizePrivateFiles({ mover, name, own, report, rootDir }: Task) {
  if (!isDirectorySync(own)) return
  const [old, store] = [path.join(own, LEGACY_DB_FILE_NAME), path.join(own, LEGACY_TASK_DB_FILE_NAME)]
  // An empty store under the name would hide the whole conversation.
  const isFree = !entryExists(store) || (entryExists(old) && freeStoreName(store, old, emptyStoresDir(rootDir, name), mover, report))
  if (isFree && entryExists(old)) moveStore(old, store, mover)
  const [oldState, state] = [path.join(own, LEGACY_STATE_FILE_NAME), path.join(own, TASK_STATE_FILE_NAME)]
  if (entryExists(oldState) && !entryExists(state)) mover.move(oldState, state)
}

/** Fills the task's own settings from a file that the oldest builds kept beside its private folder, and sets that aside. */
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
  attempt(
    report,
    (error) => `could not fold ${from} into ${to} (${error}); left it there`,
    () => {
      if (keys.length) updateJsonRecordSync(to, () => Object.fromEntries(keys.map((key) => [key, old.record[key]])))
      mover.move(from, aside)
      report.done.push(
        keys.length
          ? `${name}: took ${keys.join(', ')} from ${from} into ${to}, and set it aside in ${aside}`
          : `${name}: set aside ${from}, which held nothing ${to} does not, in ${aside}`,
      )
    },
  )
}

/** What the task's page remembered goes into its settings, from where it is carried on. */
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

/** The chat list showed a task's times by its database. From the clock, all would have one, and the person's order would be lost. */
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
    // Some disks keep no time of creation.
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

/** What makes a folder one of packages, in the order in which it moves. */
const PACKAGE_ENTRIES = ['node_modules', 'pnpm-lock.yaml', 'pnpm-workspace.yaml', 'package.json']

/**
 * A chat's packages are installed at the top of its work folder, where 1.x had them in `work`. All else stays there: under those paths
 * the messages name it.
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
