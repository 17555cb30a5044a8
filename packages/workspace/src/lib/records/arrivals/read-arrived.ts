import type { FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { isMissingAt, readInSlices, withHandle } from '../../files/whole-lines.ts'
import { forEachLogRecord, takeSettings, type ReadCursor } from '../fold/read-lines.ts'
import type { LogRecord } from '../format/record-schemas.ts'
import { parseRecordFileName } from '../format/record-file-names.ts'
import type { Arrival } from './record-arrivals.ts'

/** How much of a file has been read. */
export type ReadTo = {
  offset: number
  /** The file was never read before the offset, so the offset may be in the middle of a line. */
  isUnread?: boolean
  /**
   * Set if bytes are still missing from the file: the start of the first line that lacks some, and the position of the last missing byte.
   */
  hole?: { line: number; last: number }
}

/**
 * Reads the lines that were added to a file and notes in `arrival` what changed. Returns how much has been read, or undefined if the file
 * can't be read now.
 */
export async function readArrived(file: string, seen: ReadTo | undefined, arrival: Arrival): Promise<ReadTo | undefined> {
  const name = parseRecordFileName(path.basename(file))
  if (!name) return undefined
  try {
    return await withHandle(file, { ownFolder: path.dirname(file) }, async (handle) => {
      const before = seen?.hole
      const isFilled = before !== undefined && !(await isMissingAt(handle, before.last))
      let hole = isFilled ? undefined : before
      const start = isFilled ? before.line : (seen?.offset ?? 0)
      let offset = seen?.isUnread ? await lineStartBefore(handle, start) : start
      await readInSlices(
        handle,
        () => offset,
        (bytes) => {
          const missing = bytes.indexOf(0)
          if (missing >= 0) {
            const line = hole?.line ?? offset + bytes.lastIndexOf(LINE_FEED, missing) + 1
            hole = { line, last: offset + bytes.lastIndexOf(0) }
          }
          // The offset doesn't tell which record numbers came before.
          const cursor: ReadCursor = { offset, lastSeq: -1 }
          const read =
            name.kind === 'settings'
              ? takeSettings(bytes, cursor, () => void (arrival.session = true))
              : forEachLogRecord(bytes, cursor, (record) => note(record, name.session, arrival))
          // A log without a header can't be used at all.
          offset = read.kind === 'read' ? read.cursor.offset : offset + bytes.length
          return read.kind === 'read'
        },
      )
      return { offset, ...(hole !== undefined && { hole }) }
    })
  } catch {
    return undefined
  }
}

function note(record: LogRecord, sessionId: Arrival['messages'][number]['sessionId'], arrival: Arrival) {
  const { messages } = arrival
  if (record.t === 'message') messages.push({ id: record.message.id, removed: false, sessionId })
  else if (record.t === 'part') messages.push({ id: record.part.metadata.messageId, removed: false, sessionId })
  else if (record.t === 'retract') messages.push(...record.messages.map((id) => ({ id, removed: true, sessionId })))
  else arrival.session = true
}

const LINE_FEED = 10
const STEP_BYTES = 64 * 1024

/** The start of the line that contains this offset. */
async function lineStartBefore(handle: FileHandle, offset: number): Promise<number> {
  const bytes = Buffer.alloc(STEP_BYTES)
  for (let end = offset; end > 0; end -= STEP_BYTES) {
    const start = Math.max(0, end - STEP_BYTES)
    const { bytesRead } = await handle.read(bytes, 0, end - start, start)
    const found = bytes.subarray(0, bytesRead).lastIndexOf(LINE_FEED)
    if (found >= 0) return start + found + 1
  }
  return 0
}
