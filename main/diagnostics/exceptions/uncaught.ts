import path from 'node:path'
import { captureServerException } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { buildMainExceptionEvent } from './capture.ts'
import { getCaptureEnvironment } from './environment.ts'
import { flushExceptionStore, recordExceptionEvent } from './exception-store.ts'

/** Stores the error that ended the last run until the next start has read it. */
export function crashRecordFile(): string {
  return path.join(getCaptureEnvironment().userDataDir, 'crash-record.json')
}

let isDying = false
/** Needed because Node.js runs its exit handlers after an uncaught error too. */
export const isDyingOfError = (): boolean => isDying

/**
 * After an uncaught error, the app's state is unknown, so the error is recorded and the process ends. An unhandled rejection is recorded,
 * and the app continues.
 */
export function watchUncaughtErrors(): void {
  process.on('unhandledRejection', (reason) => {
    captureServerException(reason, { handled: false, mechanism: 'onunhandledrejection' })
  })
  process.on('uncaughtException', (error) => {
    if (isDying) return
    isDying = true
    try {
      recordLastError(error)
    } finally {
      process.exit(1)
    }
  })
}

function recordLastError(error: unknown) {
  logger.error('An uncaught error ends the app', error)
  const event = buildMainExceptionEvent(error, { handled: false, level: 'fatal', mechanism: 'onerror' })
  recordExceptionEvent(event)
  flushExceptionStore()
  writeWholeFile(crashRecordFile(), JSON.stringify(event))
}
