import { AsyncLocalStorage } from 'node:async_hooks'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { addLogTransport, logger } from '../../base/logger.ts'
import { createRepeatLimiter } from '../logging/repeat-limiter.ts'

const FAULT_INTERVAL_MS = 10 * 60_000
const PER_FAULT = 3
const IN_ALL = 30

/** Errors of writes that fail because the disk is full or nobody reads any more. Recording them would only cause further writes. */
const WRITE_FAILURES = new Set(['EPIPE', 'ERR_STREAM_DESTROYED', 'EIO', 'ENOSPC', 'EDQUOT', 'EROFS', 'ENXIO'])
/** The terminal from which the app was started has closed. */
const BROKEN_OUTPUT = new Set(['EPIPE', 'EIO', 'ERR_STREAM_DESTROYED', 'ENXIO'])

export type FaultGate = {
  /** Runs `report`, unless the error comes from reporting itself or from a failed write. Never throws. */
  handle(error: unknown, report: () => unknown): void
  /** The event to record, or undefined if its fault has been recorded often enough for now. */
  admit(event: ExceptionEvent, now?: number): ExceptionEvent | undefined
}

/** Keeps the recording of errors from causing further ones, and a single fault from filling the store. */
export function createFaultGate(): FaultGate {
  const reporting = new AsyncLocalStorage<true>()
  const perFault = createRepeatLimiter({ intervalMs: FAULT_INTERVAL_MS, limit: PER_FAULT })
  const inAll = createRepeatLimiter({ intervalMs: FAULT_INTERVAL_MS, limit: IN_ALL })
  let raisedByReports = 0
  let failedWrites = 0

  const warn = (...words: unknown[]) => reporting.run(true, () => logger.warn(...words))
  function handle(error: unknown, report: () => unknown) {
    if (reporting.getStore()) {
      if (++raisedByReports === 1) warn('Reporting an error raised another; it and any more like it are left out', error)
      return
    }
    const code = String((error as NodeJS.ErrnoException | null | undefined)?.code)
    if (WRITE_FAILURES.has(code)) {
      if (BROKEN_OUTPUT.has(code)) addLogTransport({ name: 'console', level: 'error', write() {} })
      if (++failedWrites === 1) warn(`A write failed with ${code}; later ones are left out`)
      return
    }
    // Nothing can be done about a report that fails later, either.
    Promise.resolve(reporting.run(true, report)).catch(() => {})
  }

  return {
    handle(error, report) {
      try {
        handle(error, report)
      } catch {
        // An error while reporting must not cause further trouble.
      }
    },
    admit(event, now = Date.now()) {
      const { allowed, suppressed } = perFault(event.fingerprint, now)
      if (!allowed || !inAll('', now).allowed) return undefined
      return suppressed ? { ...event, count: event.count + suppressed } : event
    },
  }
}

/** The gate for the main process's own handlers. */
export const faultGate = createFaultGate()
