import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { writeBlob } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { chatRecordFormat } from '@tesselwick/workspace/lib/records/format/chat-record-format.ts'
import { logFileName, settingsFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { LOG_FORMAT, type NewRecord } from '@tesselwick/workspace/lib/records/format/record-schemas.ts'
import { RecordWriter } from '@tesselwick/workspace/lib/records/format/record-writer.ts'
import { partToRecord } from '@tesselwick/workspace/lib/records/parts/part-blobs.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { ReadSession } from '../old-chat-store/read.ts'
import { pause } from '../pause.ts'
import { addDifference, type Difference } from './checks/differences.ts'

type Writing = {
  app: string
  chat: ChatId
  device: DeviceId
  /** The folder in which the files are written. */
  folder: string
  /** Returns the number of the session's log, in case this device already has others for it. */
  generationOf: (session: SessionId) => number
  /** How much of the session's other logs has been read. */
  continuesFor?: ((session: SessionId) => Record<string, number>) | undefined
}

export type RecordedSession = ReadSession & {
  /** Messages of the existing records that no longer apply. */
  outdated?: MessageId[]
}

/** Writes the records for a store's contents. Returns the records that readers would reject. */
export async function writeRecords({ sessions }: { sessions: readonly RecordedSession[] }, writing: Writing): Promise<Difference[]> {
  const { device, folder, generationOf } = writing
  const refused: Difference[] = []
  const settings: NewRecord[] = []
  for (const read of sessions) {
    const name = logFileName(read.session.id, device, generationOf(read.session.id))
    await writeFile({ folder, kind: 'log', name, refused }, logRecords(read, writing))
    settings.push(...settingsOf(read, device))
  }
  if (settings.length) await writeFile({ folder, kind: 'settings', name: settingsFileName(device), refused }, settings)
  return refused
}

type File = { folder: string; kind: 'log' | 'settings'; name: string; refused: Difference[] }
/** How many records are converted to lines at a time. */
const RECORDS_AT_ONCE = 32

async function writeFile({ folder, kind, name, refused }: File, records: AsyncIterable<NewRecord> | Iterable<NewRecord>) {
  const file = path.join(folder, name)
  const writer = new RecordWriter({
    path: file,
    format: chatRecordFormat(kind, file),
    bytes: Buffer.alloc(0),
    lastSeq: -1,
    movesLater: true,
  })
  // If the disk fails, the record isn't to blame.
  let failure: unknown
  const note = (record: NewRecord) => (error: unknown) => {
    if (codeOf(error)) failure ??= error
    else addDifference(refused, `${name} ${whereIs(record)}`, 'a record', messageOf(error))
  }
  let waiting: Promise<void>[] = []
  const written = async () => {
    await Promise.all(waiting)
    waiting = []
    if (failure) throw failure
  }
  try {
    for await (const record of records) {
      waiting.push(writer.append(record).catch(note(record)))
      if (waiting.length < RECORDS_AT_ONCE) continue
      await written()
      await pause()
    }
    await written()
    await writer.commit()
  } finally {
    await writer.close()
  }
}

function whereIs(record: NewRecord): string {
  if (record.t === 'message') return record.message.id
  if (record.t === 'part') return `${record.part.metadata.messageId}/${record.part.metadata.id}`
  return record.t === 'set' ? `${record.session} ${record.field}` : record.t
}

/** Yields the records of a session's log. All of them get the time of the session's last change, which the chat list shows. */
async function* logRecords(
  { isTitleGuessed, messages, outdated, session, sites }: RecordedSession,
  { app, chat, continuesFor, device, folder }: Writing,
): AsyncGenerator<NewRecord> {
  const { createdAt, forkedAtMessageId, handle, id, parentId, rolledOverAfterMessageId, rolledOverUnderUsableTokens, stoppedBy } = session
  const at = session.updatedAt
  yield {
    t: 'session',
    at,
    format: LOG_FORMAT,
    id,
    chat,
    createdAt,
    device,
    app,
    ...(parentId && { parent: parentId }),
    ...((parentId || isTitleGuessed) && { startedAs: session.title }),
    ...(forkedAtMessageId && { forkedAt: forkedAtMessageId }),
    ...(handle !== undefined && { handle }),
    ...(continuesFor && { continues: continuesFor(id) }),
  }
  for (const { message, parts } of messages) {
    yield { t: 'message', at, message }
    for (const { stored } of parts) {
      // Written as stored, so that fields that this build doesn't know are kept for one that does.
      yield { t: 'part', at, part: await partToRecord(stored as SessionMessagePart, (bytes) => writeBlob(folder, bytes)) }
    }
  }
  if (outdated?.length) yield { t: 'retract', at, messages: outdated }
  if (rolledOverAfterMessageId) {
    const usableTokens = rolledOverUnderUsableTokens
    yield { t: 'rollover', at, after: rolledOverAfterMessageId, ...(usableTokens !== undefined && { usableTokens }) }
  }
  if (stoppedBy) yield { t: 'stop', at, by: stoppedBy }
  if (sites) yield { t: 'sites', at, visited: sites }
}

function settingsOf({ isTitleGuessed, session }: ReadSession, device: DeviceId): NewRecord[] {
  const { archivedAt, id, parentId, project, starredAt, title, titleSettledAt, unreadAt, unreadByUser, updatedAt } = session
  const set = { t: 'set' as const, session: id, device }
  const records: NewRecord[] = []
  // A title that the app gave a task, or made for want of a readable one, is in the record of the session's start.
  if (!isTitleGuessed && (!parentId || titleSettledAt)) {
    records.push({ ...set, at: titleSettledAt ?? updatedAt, field: 'title', value: { auto: !titleSettledAt, text: title } })
  }
  if (starredAt) records.push({ ...set, at: starredAt, field: 'starred', value: true })
  if (archivedAt) records.push({ ...set, at: archivedAt, field: 'archived', value: true })
  if (unreadAt) records.push({ ...set, at: unreadAt, field: 'unread', value: unreadByUser ? 'marked' : 'new' })
  if (project !== undefined) records.push({ ...set, at: updatedAt, field: 'project', value: project })
  return records
}
