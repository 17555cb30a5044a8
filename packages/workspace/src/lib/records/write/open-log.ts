import { constants } from 'node:fs'
import { access, open, readdir, rm, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { makeFolderInData } from '../../files/data-folder.ts'
import { codeOf } from '../../files/own-file.ts'
import { withReserve } from '../../files/reserve.ts'
import { readInSlices, withHandle } from '../../files/whole-lines.ts'
import { putInPlace, syncDirectory } from '../../files/write-once.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import { highestSeqIn, logHeaderIn } from '../fold/read-lines.ts'
import { chatRecordFormat } from '../format/chat-record-format.ts'
import { LOG_FORMAT, type LogHeader, type NewRecord } from '../format/record-schemas.ts'
import { isStemOf, logFileName, parseRecordFileName, settingsFileName, type LogFile } from '../format/record-file-names.ts'
import { RecordWriter, TAIL_BYTES, tailHashOf, type FileCursor, type WriterCallbacks } from '../format/record-writer.ts'

/** What the header of a new log would say about the session and about how much has been read of its other logs. */
export type WantedHeader = Omit<LogHeader, 't' | 'at' | 'seq' | 'format'>
/** The state in which this device left its log after the last flush. */
export type KeptCursor = { name: string; cursor: FileCursor }
export type ChatRecordWriter = RecordWriter<NewRecord>

type Whose = Pick<WantedHeader, 'id' | 'device'>
type OwnLog = LogFile & { name: string }
type Continues = Record<string, number>

/**
 * Opens the log to which this device appends a session's records. Continues the newest one if it can be written to, is still as this
 * device left it, and its header covers everything that this device has read of the other logs. Otherwise, creates a log of the next
 * generation, whose header names the logs that it continues.
 */
export async function openLog(
  given: { dir: string; header: WantedHeader; last?: KeptCursor } & WriterCallbacks,
): Promise<ChatRecordWriter> {
  const { dir, header, last, ...callbacks } = given
  await makeFolderInData(dir)
  const { highest, newest } = await ownLogs(dir, header)
  const kept = last && asOwnLog(last.name, header)
  const start = (more: Continues = {}) => {
    const name = logFileName(header.id, header.device, Math.max(highest, kept?.generation ?? 0) + 1)
    return startLog({ dir, name, header: { ...header, continues: furthest(header.continues, more) }, ...callbacks })
  }
  // The last log is no longer there under its own name.
  if (last && kept && kept.generation > (newest?.generation ?? 0)) return start({ [kept.stem]: last.cursor.lastSeq })
  if (!newest) return start()
  const cursor = last?.name === newest.name ? last.cursor : undefined
  const own = await readOwnLog(dir, newest, header, cursor)
  if (!own) return start(cursor && { [newest.stem]: cursor.lastSeq })
  const file = path.join(dir, newest.name)
  if (hasReadMore(header, own.header) || !(await canWriteTo(file)))
    return start(furthest(own.header.continues, { [newest.stem]: own.lastSeq }))
  const { end: bytes, size } = own
  // A cursor that an earlier version saved may be behind numbers that readers have met.
  const lastSeq = Math.max(own.lastSeq, header.continues?.[newest.stem] ?? -1)
  return new RecordWriter({ path: file, format: chatRecordFormat('log', file), bytes, size, lastSeq, ...callbacks })
}

/** A file may have become read-only, for example because it comes from a backup. */
async function canWriteTo(file: string) {
  try {
    await access(file, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** This device's logs of a session: the highest generation in the folder, including copies, and the newest log that isn't a copy. */
async function ownLogs(dir: string, whose: Whose): Promise<{ highest: number; newest?: OwnLog }> {
  const names = await readdir(dir)
  const logs = names.flatMap((name) => asOwnLog(name, whose) ?? []).toSorted((one, other) => other.generation - one.generation)
  const newest = logs.find(({ copy }) => !copy)
  return { highest: logs[0]?.generation ?? 0, ...(newest && { newest }) }
}

function asOwnLog(name: string, { id, device }: Whose): OwnLog | undefined {
  const file = parseRecordFileName(name)
  return file?.kind === 'log' && file.session === id && file.device === device ? { ...file, name } : undefined
}

/** What is needed to continue a log: its header, the number of the last record, its size and its last bytes. */
type OwnLogRead = { header: LogHeader; lastSeq: number; size: number; end: Buffer }

/** Reads one of this device's logs. Undefined if the file has changed since the device wrote it, or belongs to another device. */
async function readOwnLog(dir: string, log: Pick<OwnLog, 'name'>, whose: Whose, cursor?: FileCursor): Promise<OwnLogRead | undefined> {
  try {
    return await withHandle(path.join(dir, log.name), { ownFolder: dir }, (handle) => readFromHandle(handle, whose, cursor))
  } catch {
    // There is a link or folder in its place, or the file can't be read. Start the next generation.
    return undefined
  }
}

async function readFromHandle(handle: FileHandle, whose: Whose, cursor: FileCursor | undefined): Promise<OwnLogRead | undefined> {
  const { size } = await handle.stat()
  if (cursor && (size < cursor.size || tailHashOf(await endOf(handle, cursor.size)) !== cursor.tailHash)) return undefined
  const header = await readHeader(handle)
  if (header?.id !== whose.id || header.device !== whose.device) return undefined
  // Everything before the cursor was already read when the cursor was saved.
  let offset = cursor?.size ?? 0
  let lastSeq = cursor?.lastSeq ?? -1
  const take = (bytes: Buffer) => {
    lastSeq = Math.max(lastSeq, highestSeqIn(bytes))
    offset += bytes.lastIndexOf('\n') + 1
    return true
  }
  await readInSlices(handle, () => offset, take)
  return { header, lastSeq, size, end: await endOf(handle, size) }
}

async function readHeader(handle: FileHandle) {
  let header: LogHeader | undefined
  const take = (bytes: Buffer) => {
    header = logHeaderIn(bytes)
    return !bytes.includes('\n')
  }
  await readInSlices(handle, () => 0, take)
  return header
}

/** The last bytes before `size`, as many as the cursor's hash covers. */
async function endOf(handle: FileHandle, size: number) {
  const from = Math.max(0, size - TAIL_BYTES)
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(size - from), 0, size - from, from)
  return buffer.subarray(0, bytesRead)
}

/**
 * Whether this device has read more of other devices' logs than the header of its newest log says. If the header doesn't name a log, only
 * that log's own header counts as read.
 */
function hasReadMore({ continues = {}, device }: WantedHeader, { continues: said = {} }: LogHeader) {
  return Object.entries(continues).some(([stem, seq]) => !isStemOf(stem, device) && seq > (said[stem] ?? 0))
}

function furthest(one: Continues = {}, other: Continues = {}): Continues {
  const all = { ...one }
  for (const [stem, seq] of Object.entries(other)) all[stem] = Math.max(seq, all[stem] ?? 0)
  return all
}

/** Creates a log with its header. Throws if the file already exists. */
export async function startLog(given: { dir: string; name: string; header: WantedHeader } & WriterCallbacks): Promise<ChatRecordWriter> {
  const { dir, name, header, ...callbacks } = given
  const file = path.join(dir, name)
  await (await withReserve(file, () => open(file, 'wx'))).close()
  const writer = new RecordWriter({ path: file, format: chatRecordFormat('log', file), bytes: Buffer.alloc(0), lastSeq: -1, ...callbacks })
  try {
    await syncDirectory(dir)
    const { continues = {}, ...own } = header
    const named = Object.keys(continues).length > 0 ? { continues } : {}
    await writer.append({ t: 'session', at: new Date(), format: LOG_FORMAT, ...own, ...named })
    return writer
  } catch (error) {
    // The disk may be full. Remove the file, because it is useless without a header, and every further attempt would leave another.
    await writer.close()
    await rm(file, { force: true }).catch(() => {})
    throw error
  }
}

/** Opens this device's settings file of a chat. Unlike logs, there is only ever one, so a read-only one is replaced by its copy. */
export async function openSettingsFile(
  dir: string,
  device: DeviceId,
  { onWrite }: Pick<WriterCallbacks, 'onWrite'> = {},
): Promise<ChatRecordWriter> {
  await makeFolderInData(dir)
  const file = path.join(dir, settingsFileName(device))
  const bytes = await readWhole(file, dir)
  if (bytes.length && !(await canWriteTo(file))) await putInPlace(file, bytes)
  return new RecordWriter({ path: file, format: chatRecordFormat('settings', file), bytes, lastSeq: highestSeqIn(bytes), onWrite })
}

async function readWhole(file: string, dir: string): Promise<Buffer> {
  try {
    return await withHandle(file, { ownFolder: dir }, (handle) => handle.readFile())
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return Buffer.alloc(0)
    throw error
  }
}
