import { rmSync } from 'node:fs'
import path from 'node:path'
import { isFileManagerRecord } from '@tesselwick/workspace/lib/files/found-files.ts'
import { HANDOFF_NOTES_FILE_NAME } from '@tesselwick/workspace/lib/files/handoff-notes-file.ts'
import { CHAT_FOLDER_NAMES, PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { BLOBS_FOLDER_NAME } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { BUNDLED_SOURCES } from '../../../src/shared/skill-sources.ts'
import { entryExists, isDirectorySync, isFolderBelow, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import {
  AGENT_BROWSER_HOME_DIR_NAME,
  CHAT_DB_FILE_NAME,
  DB_FILE_SUFFIXES,
  LEGACY_HANDOFF_NOTES_PATH,
  REBUILT_ENTRY_NAMES,
  SETTINGS_FILE_NAME,
  TASK_WORK_DIR_NAME,
  TASKS_DIR_NAME,
} from '../old-names.ts'
import { pause } from '../pause.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import { attempt, entriesToMove, type Mover } from './moving.ts'
import { chatTasksDir, freePlace } from './set-aside.ts'

// Earlier builds kept a chat's records and its work in one folder. The records stay at the top of that folder, and the work moves to the
// chat's work folder outside the workspace.

export async function splitChatRecords(
  { rootDir, workFoldersDir }: Pick<UpgradeFacts, 'rootDir' | 'workFoldersDir'>,
  mover: Mover,
): Promise<UpgradeReport> {
  const report = emptyReport()
  const { chatsDir } = workspaceLayout(rootDir)
  for (const chat of readDirs(chatsDir)) {
    await pause()
    // This chat is still being made from a task.
    if (chat.startsWith('.')) continue
    const folder = path.join(chatsDir, chat)
    const work = path.join(workFoldersDir, chat)
    attempt(report, folder, () => splitOne({ chat, folder, work, aside: chatTasksDir(rootDir, chat), mover, report }))
  }
  return report
}

type Splitting = {
  chat: string
  folder: string
  work: string
  /** Receives the records of the tasks that the chat ran. */
  aside: string
  mover: Mover
  report: UpgradeReport
}

function splitOne({ aside, chat, folder, mover, report, work }: Splitting): void {
  const done: string[] = []
  const step = stepsOf(report)
  takeRecordsOut(folder, done, mover, report)

  const notes = path.join(folder, ...LEGACY_HANDOFF_NOTES_PATH)
  const top = path.join(folder, HANDOFF_NOTES_FILE_NAME)
  if (isFolderBelow(folder, LEGACY_HANDOFF_NOTES_PATH.slice(0, -1)) && entryExists(notes) && !entryExists(top)) {
    if (step(notes, () => mover.move(notes, top))) done.push(LEGACY_HANDOFF_NOTES_PATH.join('/'))
    removeEmptyFolder(path.dirname(notes))
  }

  dropAppSkillCopies(folder, '', done, report)

  const tasks = path.join(folder, TASKS_DIR_NAME)
  if (isDirectorySync(tasks)) {
    for (const name of readDirs(tasks)) settleTask({ aside, done, mover, name, report, tasks })
    removeEmptyFolder(tasks)
  }

  for (const name of entriesToMove(folder)) {
    if (name === PRIVATE_FOLDER_NAME || isRecordEntry(name)) continue
    const place = path.join(folder, name)
    if (REBUILT_ENTRY_NAMES.has(name)) {
      if (step(place, () => rmSync(place, { recursive: true }))) done.push(`${name} (removed)`)
    } else {
      step(place, () => {
        if (mover.merge(place, path.join(work, name), report)) done.push(name)
      })
    }
  }
  if (done.length) report.done.push(`${chat}: ${done.join(', ')}, with its work in ${work}`)
}

/** Whether a name can be in a chat's record folder today. Names that begin with `.~` belong to a conversion or write in progress. */
const isRecordEntry = (name: string) =>
  name.startsWith('.~') ||
  name.startsWith(CHAT_DB_FILE_NAME) ||
  name === SETTINGS_FILE_NAME ||
  name === CHAT_FOLDER_NAMES.attachments ||
  name === BLOBS_FOLDER_NAME ||
  name.endsWith(HANDOFF_NOTES_FILE_NAME) ||
  /^state\.\w+.*\.json$/.test(name) ||
  isFileManagerRecord(name) ||
  parseRecordFileName(name) !== undefined

const stepsOf = (report: UpgradeReport) => (place: string, run: () => void) => attempt(report, place, run)

const TEMPORARY = /^\.~.+\.\d+\.tmp$/

/**
 * Moves a chat's database and settings out of its private folder. The settings move after the database, because they say how to continue
 * with it.
 */
export function takeRecordsOut(folder: string, done: string[], mover: Mover, report: UpgradeReport): void {
  const own = path.join(folder, PRIVATE_FOLDER_NAME)
  if (!entryExists(own)) return
  if (!isDirectorySync(own)) {
    report.done.push(`left ${own}: it is a link`)
    return
  }
  const step = stepsOf(report)
  const takeOut = (name: string) => {
    const place = path.join(own, name)
    if (!step(place, () => mover.move(place, path.join(folder, name)))) return false
    done.push(`${PRIVATE_FOLDER_NAME}/${name}`)
    return true
  }
  const store = DB_FILE_SUFFIXES.map((suffix) => CHAT_DB_FILE_NAME + suffix).filter((name) => entryExists(path.join(own, name)))
  // None of these files may end up beside another database's files. If an earlier launch was interrupted, it has moved some of them but not
  // the database itself.
  const isFree = !store.some((name) => entryExists(path.join(folder, name)))
  const isWhole = !store.length || (isFree && store.toReversed().every(takeOut))
  if (isWhole && entryExists(path.join(own, SETTINGS_FILE_NAME)) && !entryExists(path.join(folder, SETTINGS_FILE_NAME)))
    takeOut(SETTINGS_FILE_NAME)

  for (const name of readEntries(own).filter((each) => TEMPORARY.test(each))) rmSync(path.join(own, name), { force: true })
  const browserHome = path.join(own, AGENT_BROWSER_HOME_DIR_NAME)
  if (entryExists(browserHome)) step(browserHome, () => rmSync(browserHome, { recursive: true }))
  removeEmptyFolder(own)
  const left = readEntries(own)
  if (left.length) report.done.push(`left ${own} holding ${left.join(', ')}`)
}

const SKILL_COPY_DIRS = [['skills'], [TASK_WORK_DIR_NAME, 'skills']]

/** Removes copies of the app's own skills. Skills that the agent wrote have other names, and stay. */
function dropAppSkillCopies(folder: string, label: string, done: string[], report: UpgradeReport): void {
  const step = stepsOf(report)
  for (const names of SKILL_COPY_DIRS) {
    if (!isFolderBelow(folder, names)) continue
    for (const source of BUNDLED_SOURCES) {
      const copies = path.join(folder, ...names, source)
      if (!isDirectorySync(copies)) continue
      for (const name of readDirs(copies)) {
        const copy = path.join(copies, name)
        if (!entryExists(path.join(copy, 'SKILL.md'))) continue
        if (step(copy, () => rmSync(copy, { recursive: true })))
          done.push(`${[...(label ? [label] : []), ...names, source, name].join('/')} (removed)`)
      }
      removeEmptyFolder(copies)
    }
    for (let depth = names.length; depth > 0; depth--) removeEmptyFolder(path.join(folder, ...names.slice(0, depth)))
  }
}

type SettlingTask = Pick<Splitting, 'aside' | 'mover' | 'report'> & { done: string[]; name: string; tasks: string }

/** Sets aside the records of a task that the chat ran. Its work moves together with the chat's. */
function settleTask({ aside, done, mover, name, report, tasks }: SettlingTask) {
  const step = stepsOf(report)
  const task = path.join(tasks, name)
  dropAppSkillCopies(task, `${TASKS_DIR_NAME}/${name}`, done, report)
  const own = path.join(task, PRIVATE_FOLDER_NAME)
  if (entryExists(own) && step(own, () => mover.move(own, freePlace(aside, name))))
    done.push(`${TASKS_DIR_NAME}/${name}/${PRIVATE_FOLDER_NAME} (set aside)`)
  for (const entry of readEntries(task).filter((each) => REBUILT_ENTRY_NAMES.has(each))) {
    const place = path.join(task, entry)
    step(place, () => rmSync(place, { recursive: true }))
  }
  removeEmptyFolder(task)
}
