import { rmdirSync } from 'node:fs'
import path from 'node:path'
import { folderSafeName } from '@tesselwick/shared/folder-names.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { freeEntryName, isDirectorySync, readDirs, readEntries } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { LEGACY_TASK_DB_FILE_NAME, TASK_OUTPUT_DIR_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import type { Move } from '../stored-paths.ts'
import { recordMovedOutput } from './moved-outputs.ts'
import { attempt, type Mover } from './moving.ts'
import { legacyTaskRecordsDir } from './set-aside.ts'
import { readTaskConversation } from './tasks/read-task.ts'

type Moving = Pick<UpgradeFacts, 'filesDir' | 'machineDir' | 'rewriteStoredPaths' | 'rootDir' | 'workFoldersDir'>

/** Brings what each task of 1.x handed the person to their Files, in a folder named after the chat that the task became. */
export async function moveLegacyOutputsToFiles(facts: Moving, mover: Mover): Promise<UpgradeReport> {
  const { filesDir, machineDir, rewriteStoredPaths, rootDir, workFoldersDir } = facts
  const report = emptyReport()
  const moves: Move[] = []
  for (const chat of readDirs(legacyTaskRecordsDir(rootDir))) {
    await pause()
    const output = path.join(workFoldersDir, chat, TASK_OUTPUT_DIR_NAME)
    if (!isDirectorySync(path.join(workspaceLayout(rootDir).chatsDir, chat)) || !isDirectorySync(output)) continue
    const entries = readEntries(output)
    if (!entries.length) {
      rmdirSync(output)
      continue
    }
    const target = path.join(filesDir, folderSafeName(await legacyChatTitle(rootDir, chat, mover), chat))
    let count = 0
    for (const name of entries) {
      const from = path.join(output, name)
      attempt(
        report,
        (error) => `could not move ${from} (${error})`,
        () => {
          const to = path.join(target, freeEntryName(target, name))
          // First: the chat's messages name it by its old place, and only this says where it went.
          recordMovedOutput({ chat, from: `${TASK_OUTPUT_DIR_NAME}/${name}`, machineDir, to })
          mover.move(from, to)
          moves.push({ from, to })
          count++
        },
      )
    }
    removeEmptyFolder(output)
    if (count) report.done.push(`${chat}: ${count} ${count === 1 ? 'entry' : 'entries'} from ${TASK_OUTPUT_DIR_NAME}/ into ${target}`)
  }
  if (moves.length) report.done.push(...rewriteStoredPaths(moves))
  return report
}

/** The title that the chat got as it was made, from what was kept of its task. */
async function legacyChatTitle(rootDir: string, chat: string, mover: Mover): Promise<string> {
  try {
    const read = await readTaskConversation(path.join(legacyTaskRecordsDir(rootDir, chat), LEGACY_TASK_DB_FILE_NAME), mover)
    return read?.session?.title ?? chat
  } catch {
    // The folder is named after the chat's id then.
    return chat
  }
}
