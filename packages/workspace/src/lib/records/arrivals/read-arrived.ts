import type { FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { isMissingAt, readInSlices, withHandle } from '../../files/whole-lines.ts'
import { takeLog, takeSettings, type ReadCursor } from '../fold/read-lines.ts'
import type { LogRecord } from '../format/record-schemas.ts'
import { parseRecordFileName } from '../format/record-file-names.ts'
import type { Arrival } from './record-arrivals.ts'

/** How far a file was read. */
export type ReadTo = {
  offset: number
  /** What comes before the offset was never read, so that a line may be cut in two there. */
  isUnread?: boolean
  /** Where the first line begins in which bytes were still missing, and the place of the last such byte. */
  hole?: { line: number; last: number }
}

/**
 * Reads the whole lines that a file gained and notes in the arrival what they name. Answers how far it
 * read, or nothing for a file that cannot be read now.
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
          // Where a line stands tells nothing of the numbers before it.
          const cursor: ReadCursor = { offset, lastSeq: -1 }
          const read =
            name.kind === 'settings'
              ? takeSettings(bytes, cursor, () => void (arrival.session = true))
              : takeLog(bytes, cursor, (record) => note(record, name.session, arrival))
          // Without its header, nothing in a log counts.
          offset = read.kind === 'read' ? read.cursor.offset : offset + bytes.length
          return read.kind === 'read'
        },
      )
      return { offset, ...(hole !== undefined && { hole }) }
    })
  } catch {
    // Gone meanwhile, or held by who writes it.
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

/** Where the line begins that goes on at an offset. */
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
