import { lstatSync } from 'node:fs'
import path from 'node:path'
import { readWholeNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { PRIVATE_FOLDER_NAME, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isMarked } from '../../chat-records/convert-chat-records.ts'
import type { EarlierChats } from '../../earlier-chats.ts'
import { entryExists, isDirectorySync, readDirs, readEntries } from '../../entries.ts'
import { parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import type { UpgradeFacts } from '../../facts.ts'
import { CHAT_DB_FILE_NAME, LEGACY_DB_FILE_NAME, LEGACY_TASK_DB_FILE_NAME } from '../../old-names.ts'
import { pause } from '../../pause.ts'
import { emptyReport, type UpgradeReport } from '../../report.ts'
import { attempt, createMover, type Mover } from '../moving.ts'
import { emptyStoresDir } from '../set-aside.ts'
import { takeRecordsOut } from '../split-records.ts'
import { freeStoreName, moveStore } from './stores.ts'

const STORE_NAMES = [CHAT_DB_FILE_NAME, LEGACY_TASK_DB_FILE_NAME, LEGACY_DB_FILE_NAME]

const isFile = (place: string) => lstatSync(place, { throwIfNoEntry: false })?.isFile() ?? false

type Chats = Pick<UpgradeFacts, 'rootDir'>

/** Renames every chat's database to the name under which it is read. */
export const renameChatDatabases = ({ rootDir }: Chats, mover = createMover(rootDir)): Promise<UpgradeReport> =>
  eachChat(rootDir, (folder, name, report) => renameChatDatabase(folder, name, emptyStoresDir(rootDir, name), mover, report))

type EachChat = (folder: string, name: string, report: UpgradeReport) => void

async function eachChat(rootDir: string, run: EachChat, names?: readonly string[]): Promise<UpgradeReport> {
  const report = emptyReport()
  const { chatsDir } = workspaceLayout(rootDir)
  for (const name of names ?? readDirs(chatsDir)) {
    await pause()
    if (name.startsWith('.')) continue
    const folder = path.join(chatsDir, name)
    attempt(report, folder, () => run(folder, name, report))
  }
  return report
}

/**
 * Makes an earlier build's database the chat's own, if the chat has none or an empty one. Never overwrites a store that contains sessions.
 */
function renameChatDatabase(folder: string, name: string, aside: string, mover: Mover, report: UpgradeReport): void {
  const own = path.join(folder, PRIVATE_FOLDER_NAME)
  const top = path.join(folder, CHAT_DB_FILE_NAME)
  const places = isDirectorySync(own) ? [own, folder] : [folder]
  // Check all of them, because an empty one must not hide the next.
  for (const old of places.flatMap((place) => STORE_NAMES.map((each) => path.join(place, each))).filter(isFile)) {
    const store = places.map((place) => path.join(place, CHAT_DB_FILE_NAME)).findLast(entryExists)
    if (old === store) continue
    // After a chat was converted to records, its store is gone. An older one must not take its place.
    const isFree = store === undefined ? !holdsRecords(folder) : freeStoreName(store, old, aside, mover, report)
    if (!isFree) continue
    moveStore(old, store ?? top, mover)
    report.done.push(`${name}: made ${old} its database`)
  }
}

/** Whether a log contains more than the start of its session. */
const holdsRecords = (folder: string) =>
  readEntries(folder).some(
    (name) =>
      parseRecordFileName(name)?.kind === 'log' && readWholeNow(path.join(folder, name), Infinity).toString().trimEnd().includes('\n'),
  )

/**
 * The first upgrade of every launch. Moves each chat's conversation to where it is read, at the top of the chat's folder. Once all chats
 * have been converted, only an older app on another computer can add more, and only in a shared folder.
 */
export async function nameChatDatabases(
  { inAppData, rootDir }: Pick<UpgradeFacts, 'inAppData' | 'rootDir'>,
  earlier: EarlierChats,
): Promise<UpgradeReport> {
  const isConverted = isMarked(rootDir)
  if (isConverted && inAppData) return emptyReport()
  const mover = createMover(rootDir)
  const run: EachChat = (folder, name, report) => {
    renameChatDatabase(folder, name, emptyStoresDir(rootDir, name), mover, report)
    const taken: string[] = []
    takeRecordsOut(folder, taken, mover, report)
    if (taken.length) report.done.push(`${name}: moved ${taken.join(', ')} to its records`)
  }
  return eachChat(rootDir, run, isConverted ? await earlier() : undefined)
}
