import { readdirSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { timeBootStep } from '../base/boot-steps.ts'
import { captureFor } from '../base/capture-exception.ts'
import { holdsDatabaseAlone, otherStoreIn } from './chat-records/chat-folder.ts'
import { convertChatRecords } from './chat-records/convert-chat-records.ts'
import { entryExists } from './entries.ts'
import type { UpgradeFacts } from './facts.ts'
import { logSweptLayout } from './layout/log-swept.ts'
import { migrateWorkspaceLayout, type Sweeping } from './layout/sweep.ts'
import { nameChatDatabases } from './layout/tasks/store-names.ts'
import { CHAT_DB_FILE_NAME } from './old-names.ts'
import { pause } from './pause.ts'
import { tellReport, type UpgradeLog } from './tell-report.ts'

export type Upgrading = UpgradeFacts & {
  log: UpgradeLog
  /** How far the workspace's folders were brought up to date. */
  marks: Sweeping['marks']
  /** Keeps chats out of the list whose conversations no records hold yet. */
  withholdChats: (ids: readonly string[]) => void
  /** Tells the person how many chats could not be brought over. */
  noteChatsLeftBehind: (count: number) => void
  /** Hears how many chats were brought over, of how many. */
  onProgress?: (done: number, all: number) => void
}

const capture = captureFor('upgrades')

/**
 * Brings what earlier versions left in the workspace into the form that this one reads, before anything else reads it. One step after
 * another; one that fails leaves its work to the next launch, and never stops this one.
 */
export async function upgradeWorkspace(upgrading: Upgrading): Promise<void> {
  const { log } = upgrading
  await guarded(async () => tellReport(log, 'Chat databases', await nameChatDatabases(upgrading)))
  const { onAdopted, onConverted } = progressInHalves(upgrading.onProgress)
  const isLaidOut = await upgradeAppDataLayout({ ...upgrading, onProgress: onAdopted })
  await convertChatDatabases({ ...upgrading, onProgress: onConverted })
  void isLaidOut
}

/** A task of 1.x becomes a chat with a database, and that becomes records: each is half of its way. */
function progressInHalves(onProgress: Upgrading['onProgress']) {
  let adopted = 0
  const onAdopted = (done: number, all: number) => {
    adopted = done
    onProgress?.(Math.round(done / 2), all)
  }
  const onConverted = (done: number, all: number) => {
    const before = Math.min(adopted, all) / 2
    onProgress?.(Math.round(before + done * (1 - before / all)), all)
  }
  return { onAdopted, onConverted }
}

/** Runs a step, and answers nothing for one that threw. */
async function guarded<Answer>(run: () => Answer | Promise<Answer>, timing?: string): Promise<Answer | undefined> {
  try {
    return await (timing === undefined ? run() : timeBootStep(`upgrade.${timing}`, run))
  } catch (error) {
    capture(error)
    return undefined
  }
}

/** Answers whether every folder of the app is where this version reads it. */
async function upgradeAppDataLayout(upgrading: Upgrading): Promise<boolean> {
  const { inAppData, log } = upgrading
  if (!inAppData) {
    log.info('Workspace layout migration: none for a folder the person picked')
    return true
  }
  const began = performance.now()
  const swept = await guarded(() => migrateWorkspaceLayout(upgrading))
  if (swept) logSweptLayout(swept, performance.now() - began, log)
  return swept !== undefined && !swept.appFolders.failed
}

async function convertChatDatabases(upgrading: Upgrading): Promise<void> {
  const { log, noteChatsLeftBehind, onProgress, withholdChats } = upgrading
  const report = await guarded(() => convertChatRecords(upgrading, { onProgress }), 'convertChatDatabases')
  if (report) {
    for (const line of report.done) log.info(`Chat records: ${line}`)
    for (const { reason, where } of report.left)
      log.warn(`Chat records: left ${where} on its database and will try again next launch: ${reason}`)
  }
  // A chat that shows empty would take a message, and then never get its history back.
  const waiting = report?.onDatabaseAlone ?? (await guarded(() => chatsOnDatabaseAlone(upgrading))) ?? []
  withholdChats(waiting)
  await guarded(() => noteChatsLeftBehind(waiting.length))
}

async function chatsOnDatabaseAlone({ deviceId, rootDir }: Upgrading): Promise<string[]> {
  const { chatsDir } = workspaceLayout(rootDir)
  const waiting: string[] = []
  for (const name of readdirSync(chatsDir)) {
    await pause()
    const folder = path.join(chatsDir, name)
    const hasStore = entryExists(path.join(folder, CHAT_DB_FILE_NAME)) || otherStoreIn(folder) !== undefined
    if (hasStore && (await holdsDatabaseAlone(folder, DeviceIdSchema.parse(deviceId)))) waiting.push(name)
  }
  return waiting
}
