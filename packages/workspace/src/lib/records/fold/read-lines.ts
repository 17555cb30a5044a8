import { isUtf8 } from 'node:buffer'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import {
  isLaterHeader,
  readLogLine,
  readSettingsLine,
  type LogHeader,
  type LogRecord,
  type SettingRecord,
} from '../format/record-schemas.ts'

/** Where to continue reading a file: after the last whole line. `lastSeq` is the number of the last record. */
export type ReadCursor = { offset: number; lastSeq: number }
export const FILE_START: ReadCursor = { offset: 0, lastSeq: -1 }

type ReadRecord<Kind> = { line: string; offset: number; record: Kind }
type LinesRead<Kind> = {
  kind: 'read'
  cursor: ReadCursor
  records: ReadRecord<Kind>[]
  /** How many lines were ignored because they were damaged, unknown or repeated. */
  skipped: number
}
type LogRefused = { kind: 'refused'; reason: 'later-format' }

type Take<Kind> = (record: Kind, line: string, offset: number) => void
const LINE_FEED = 10

/** Reads the whole lines of a log. `bytes` must begin at the cursor. */
export function readLog(bytes: Uint8Array, cursor = FILE_START): LinesRead<LogRecord> | LogRefused {
  const records: ReadRecord<LogRecord>[] = []
  const read = forEachLogRecord(bytes, cursor, (record, line, offset) => records.push({ line, offset, record }))
  return read.kind === 'read' ? { ...read, records } : read
}

/** Like `readLog`, but for a settings file, which has no header and is never refused. */
export function readSettings(bytes: Uint8Array, cursor = FILE_START): LinesRead<SettingRecord> {
  const records: ReadRecord<SettingRecord>[] = []
  return { ...takeSettings(bytes, cursor, (record, line, offset) => records.push({ line, offset, record })), records }
}

/**
 * Passes a log's records to `take` one by one, so that a long log isn't kept in memory twice. If the log is refused, `take` is never
 * called.
 */
export function forEachLogRecord(
  bytes: Uint8Array,
  cursor: ReadCursor,
  take: Take<LogRecord>,
): Omit<LinesRead<LogRecord>, 'records'> | LogRefused {
  let refused = false
  const read = (line: string, offset: number) => {
    refused ||= offset === 0 && isLaterHeader(line)
    const record = refused ? undefined : readLogLine(line)
    // Only the first line can be the header. If it is damaged, the file's name still says to which session the log belongs.
    return record?.t === 'session' && offset > 0 ? undefined : record
  }
  const lines = takeLines(bytes, cursor, read, take)
  return refused ? { kind: 'refused', reason: 'later-format' } : lines
}

/** The header from the first bytes of a log, or undefined if they don't contain all of it. */
export function logHeaderIn(bytes: Uint8Array): LogHeader | undefined {
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const record = readLogLine(text.toString('utf8', 0, Math.max(0, text.indexOf(LINE_FEED))))
  return record?.t === 'session' ? record : undefined
}

/**
 * The highest number in these lines, after which the next record must continue. For writers only. Unlike readers, it counts records of kinds
 * that only a later build knows, since that build ignores a record whose number was used before. It also counts a last line that lacks only
 * its line feed, because the next append will end it.
 */
export function highestSeqIn(lines: Uint8Array): number {
  const text = Buffer.from(lines.buffer, lines.byteOffset, lines.byteLength)
  let highest = -1
  for (let start = 0; start < text.length;) {
    const feed = text.indexOf(LINE_FEED, start)
    const end = feed === -1 ? text.length : feed
    const { seq } = NumberedSchema.safeParse(jsonOf(text.toString('utf8', start, end))).data ?? { seq: -1 }
    highest = Math.max(highest, seq)
    start = end + 1
  }
  return highest
}

const NumberedSchema = z.object({ seq: z.int().nonnegative() })

export const takeSettings = (bytes: Uint8Array, cursor: ReadCursor, take: Take<SettingRecord>) =>
  takeLines(bytes, cursor, readSettingsLine, take)

function takeLines<Kind extends { seq: number }>(
  bytes: Uint8Array,
  cursor: ReadCursor,
  read: (line: string, offset: number) => Kind | undefined,
  take: Take<Kind>,
): Omit<LinesRead<Kind>, 'records'> {
  const given = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // The text after the last line feed is still being written.
  const text = given.subarray(0, given.lastIndexOf(LINE_FEED) + 1)
  const allDecode = isUtf8(text)
  let { lastSeq } = cursor
  let skipped = 0
  let start = 0
  for (let end = text.indexOf(LINE_FEED); end !== -1; end = text.indexOf(LINE_FEED, start)) {
    const decodes = allDecode || isUtf8(text.subarray(start, end))
    const line = decodes ? text.toString('utf8', start, end) : ''
    const offset = cursor.offset + start
    const record = read(line, offset)
    start = end + 1
    if (record && record.seq > lastSeq) {
      lastSeq = record.seq
      take(record, line, offset)
    } else skipped++
  }
  return { kind: 'read', cursor: { offset: cursor.offset + start, lastSeq }, skipped }
}
