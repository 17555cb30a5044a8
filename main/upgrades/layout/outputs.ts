import { rmdirSync } from 'node:fs'
import path from 'node:path'
import { foldCase, folderSafeName } from '@tesselwick/shared/folder-names.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { freeNameAmong, isDirectorySync, readDirs, takenNamesIn } from '../entries.ts'
import type { UpgradeFacts } from '../facts.ts'
import { removeEmptyFolder } from '../move-entries.ts'
import { LEGACY_TASK_DB_FILE_NAME, TASK_OUTPUT_DIR_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { emptyReport, type UpgradeReport } from '../report.ts'
import type { Move } from '../stored-paths.ts'
import { recordMovedOutputs, type MovedOutput } from './moved-outputs.ts'
import { attempt, entriesToMove, type Mover } from './moving.ts'
import { legacyTaskRecordsDir } from './set-aside.ts'
import { readTaskConversation } from './tasks/read-task.ts'

type Moving = Pick<UpgradeFacts, 'filesDir' | 'noteMoves' | 'rewriteStoredPaths' | 'rootDir' | 'workFoldersDir'>

type Output = MovedOutput & { from: string }
/** How many moves are recorded at a time, before any of them is made. */
const OUTPUTS_AT_ONCE = 500

/** Moves what each task of version 1 gave to the person into their Files, in a folder named after the chat that the task became. */
export async function moveLegacyOutputsToFiles(facts: Moving, mover: Mover): Promise<UpgradeReport> {
  const { filesDir, rewriteStoredPaths, rootDir, workFoldersDir } = facts
  const report = emptyReport()
  const moves: Move[] = []
  const taken = new Map<string, Set<string>>()
  let waiting: Output[] = []
  const moveWaiting = () => {
    if (waiting.length) facts.noteMoves(waiting)
    moves.push(...moveOutputs(waiting, { mover, report, rootDir }))
    waiting = []
  }
  for (const chat of readDirs(legacyTaskRecordsDir(rootDir))) {
    await pause()
    const output = path.join(workFoldersDir, chat, TASK_OUTPUT_DIR_NAME)
    if (!isDirectorySync(path.join(workspaceLayout(rootDir).chatsDir, chat)) || !isDirectorySync(output)) continue
    const entries = entriesToMove(output)
    if (!entries.length) {
      attempt(report, output, () => rmdirSync(output))
      continue
    }
    const target = path.join(filesDir, folderSafeName(await legacyChatTitle(rootDir, chat, mover), chat))
    // Chats with the same title share a folder.
    const names = taken.get(foldCase(target)) ?? takenNamesIn(target)
    taken.set(foldCase(target), names)
    for (const name of entries) {
      const free = freeNameAmong(names, name)
      names.add(free.toLowerCase())
      waiting.push({ chat, from: path.join(output, name), name: `${TASK_OUTPUT_DIR_NAME}/${name}`, to: path.join(target, free) })
    }
    if (waiting.length >= OUTPUTS_AT_ONCE) moveWaiting()
  }
  moveWaiting()
  if (moves.length) report.done.push(...rewriteStoredPaths(moves))
  return report
}

function moveOutputs(
  outputs: readonly Output[],
  { mover, report, rootDir }: { mover: Mover; report: UpgradeReport; rootDir: string },
): Move[] {
  // Record the moves first, because the chats' messages use the old paths and nothing else tells where the files went.
  const isRecorded = !outputs.length || attempt(report, outputs[0].from, () => recordMovedOutputs(rootDir, outputs))
  if (!isRecorded) return []
  const moved = outputs.filter(({ from, to }) => attempt(report, from, () => mover.move(from, to)))
  for (const [chat, of] of Map.groupBy(moved, (output) => output.chat)) {
    removeEmptyFolder(path.dirname(of[0].from))
    const entries = of.length === 1 ? 'entry' : 'entries'
    report.done.push(`${chat}: ${of.length} ${entries} from ${TASK_OUTPUT_DIR_NAME}/ into ${path.dirname(of[0].to)}`)
  }
  return moved.map(({ from, to }) => ({ from, to }))
}

/** Returns the title that the chat got when it was made from its task. */
async function legacyChatTitle(rootDir: string, chat: string, mover: Mover): Promise<string> {
  try {
    const read = await readTaskConversation(path.join(legacyTaskRecordsDir(rootDir, chat), LEGACY_TASK_DB_FILE_NAME), mover)
    return read?.session?.title ?? chat
  } catch {
    return chat
  }
}
