import { existsSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { identityFile, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { earlierChats, type EarlierChats } from '../earlier-chats.ts'
import type { UpgradeFacts } from '../facts.ts'
import { readLeftBehind } from '../left-behind.ts'
import { emptyReport, type Left, type UpgradeReport } from '../report.ts'
import { readFiles } from '../entries.ts'
import { CHAT_DB_FILE_NAME } from '../old-names.ts'
import { fileStamp } from './chat-folder.ts'
import type { Difference } from './checks/differences.ts'
import { convertWorkspaceChats, type ConvertedChat, type ConvertingWorkspace } from './convert-workspace-chats.ts'
import { setAsideStores } from './set-aside-stores.ts'

type ChatRecordsReport = UpgradeReport & {
  /** The chats that were converted this time. */
  converted: string[]
  /** The chats whose conversation isn't in any records. They are kept out of the chat list, so that nobody writes in them. */
  onDatabaseAlone: string[]
  /** Whether some of them may still be converted without being repaired first. */
  areMoreToCome: boolean
}

type Given = Pick<UpgradeFacts, 'appVersion' | 'deviceId' | 'machineDir' | 'rootDir'>
type Options = Pick<ConvertingWorkspace, 'onProgress'> & { convert?: typeof convertWorkspaceChats; earlier?: EarlierChats }

/**
 * Converts every chat that an earlier build kept in its own database to records. Then sets the databases aside and marks the workspace as
 * converted. Rejects only if the chats can't be listed.
 */
export async function convertChatRecords(
  { appVersion, deviceId, machineDir, rootDir }: Given,
  { convert = convertWorkspaceChats, earlier = () => earlierChats({ machineDir, rootDir }), onProgress }: Options = {},
): Promise<ChatRecordsReport> {
  const report: ChatRecordsReport = { ...emptyReport(), areMoreToCome: false, converted: [], onDatabaseAlone: [] }
  const { chatsDir } = workspaceLayout(rootDir)
  if (existsSync(chatsDir)) {
    const began = performance.now()
    const device = DeviceIdSchema.parse(deviceId)
    // Only an older app on another computer can have added more.
    const only = isMarked(rootDir) ? await earlier() : undefined
    const stampOf = (dir: string) =>
      [appVersion, ...readFiles(dir).flatMap((name) => (name.startsWith(CHAT_DB_FILE_NAME) ? [fileStamp(path.join(dir, name))] : []))].join(
        ' ',
      )
    const damaged = new Map(readLeftBehind(machineDir).left.flatMap((each) => (each.stamp === undefined ? [] : [[each.where, each]])))
    const isUnchanged = (dir: string) => damaged.get(dir)?.stamp === stampOf(dir)
    const { chats, complete, counts } = await convert(chatsDir, { app: appVersion, device, isUnchanged, only, onProgress })
    const found = counts['already-converted'] + counts['no-store']
    const duration = Math.round(performance.now() - began)
    report.done.push(
      `converted ${counts.converted + counts.salvaged} chat(s) and found ${found} already on their records, in ${duration}ms`,
    )
    for (const chat of chats) {
      const name = path.basename(chat.dir)
      const { dir, onDatabaseAlone, outcome } = chat
      const why = whyNotConverted(outcome)
      const before = outcome.kind === 'unchanged' && damaged.get(dir)
      if (outcome.kind === 'converted' || outcome.kind === 'salvaged') report.converted.push(name)
      if (before) report.left.push(before)
      if (why) report.left.push({ where: dir, ...why, ...(outcome.kind !== 'failed' && { stamp: stampOf(dir) }) })
      if (onDatabaseAlone) report.onDatabaseAlone.push(name)
    }
    report.areMoreToCome = !complete
    await setAsideStores(report.done, chats, machineDir)
    if (!complete) return report
  }
  markConverted(report.done, rootDir)
  return report
}

const DAMAGED = 'can’t be read, because its “chat.db” is damaged. If you have a backup of that file, put it in this folder and try again.'

/** Returns why some of a chat couldn't be converted, or undefined if it has its records. */
function whyNotConverted(outcome: ConvertedChat['outcome']): Pick<Left, 'detail' | 'reason'> | undefined {
  switch (outcome.kind) {
    case 'different':
      return {
        reason: 'It couldn’t be brought over without changing it, so it stays as it is. A newer version of Tesselwick may manage it.',
        detail: `the records would not read back as its database does, at ${where(outcome.differences)}`,
      }
    case 'failed':
      return { reason: outcome.error }
    case 'salvaged':
      return { reason: `Some of it ${DAMAGED}`, detail: outcome.error }
    case 'unreadable':
      return { reason: `Its conversation ${DAMAGED}`, detail: outcome.error }
    default:
      return undefined
  }
}

function where(differences: readonly Difference[]): string {
  const [first] = differences
  const more = differences.length - 1
  return `${first?.path ?? 'an unknown place'}${more > 0 ? ` and ${more} more` : ''}`
}

/**
 * From this format on, chats are stored as records. A build that only knows the databases refuses the folder, instead of showing empty
 * chats.
 */
const RECORDS_FORMAT = 2

const says = ({ chatRecordsConverted, formatVersion }: Record<string, unknown>) =>
  chatRecordsConverted === true && typeof formatVersion === 'number' && formatVersion >= RECORDS_FORMAT

/** Whether an earlier launch found that all chats were converted. */
export function isMarked(rootDir: string): boolean {
  const identity = readJsonRecordSync(identityFile(rootDir))
  return identity.kind === 'read' && says(identity.record)
}

function markConverted(done: string[], rootDir: string): void {
  try {
    let isWritten = false
    updateJsonRecordSync(identityFile(rootDir), (identity) => {
      if (says(identity)) return undefined
      isWritten = true
      const { formatVersion } = identity
      // Don't lower the version, because a newer build may have raised it.
      return { chatRecordsConverted: true, formatVersion: Math.max(RECORDS_FORMAT, typeof formatVersion === 'number' ? formatVersion : 0) }
    })
    if (isWritten) done.push(`every chat is on its records, workspace at format version ${RECORDS_FORMAT}`)
  } catch (error) {
    done.push(`could not mark the workspace converted (${String(error)}); the next launch tries again`)
  }
}
