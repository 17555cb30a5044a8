/*
 * Takes the crash record that an earlier process left on disk, checks it against the event schema,
 * logs it and passes it on to the exception store. A missing record is the normal case and stays
 * silent; one that is too large or doesn't match the schema gives a warning and undefined.
 */
import { readFileSync, rmSync, statSync } from 'node:fs'
import { ExceptionEventSchema, type ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { logger } from '../../base/logger.ts'
import { storeExceptionEvent } from '../exceptions/exception-store.ts'
import { formatExceptionEvent } from '../exceptions/format-event.ts'
import { crashRecordFile } from '../exceptions/uncaught.ts'

const MAX_CRASH_RECORD_BYTES = 4 * 1024 * 1024

/** The uncaught error that ended a session. It is answered once, whatever becomes of the answer. */
export function reportPreviousCrash(file = crashRecordFile()): ExceptionEvent | undefined {
  try {
    const size = statSync(file, { throwIfNoEntry: false })?.size
    if (size === undefined) return undefined
    const text = size > MAX_CRASH_RECORD_BYTES ? undefined : readFileSync(file, 'utf8')
    // Removed before parsing, so that a record that can't be parsed or stored isn't met again at
    // the next start. If the removal fails, the text already read is dropped.
    rmSync(file)
    if (text === undefined) {
      logger.warn("Previous session's crash record was too large to read")
      return undefined
    }
    const record = ExceptionEventSchema.safeParse(JSON.parse(text))
    if (!record.success) {
      logger.warn("Previous session's crash record was unreadable", record.error)
      return undefined
    }
    logger.error(`Previous session hit an uncaught exception:\n${formatExceptionEvent(record.data, { breadcrumbs: 0 })}`)
    storeExceptionEvent(record.data, { once: true })
    return record.data
  } catch (error) {
    logger.warn('Could not read the previous crash record', error)
    return undefined
  }
}
