import { constants } from 'node:os'
import type { PageEnd } from '@tesselwick/desktop/types/health.ts'
import { logger } from '../../base/logger.ts'
import type { FaultGate } from './fault-gate.ts'
import { recordFault } from './record-fault.ts'

type GoneProcess = {
  /** The text for the log. */
  line: string
  /** An error's type and message, by which repeats of a fault are recognized. */
  type: string
  value: string
  data?: Record<string, unknown>
}

/** Records that a process of the app ended unexpectedly. One that the system terminated, as when the person logs out, is only logged. */
export function logProcessGone(gate: FaultGate, { exitCode, reason }: PageEnd, { data, line, type, value }: GoneProcess): void {
  if (reason === 'killed' && isTermination(exitCode)) return logger.info(line)
  const context = { data: { exitCode, reason, ...data }, level: 'fatal', mechanism: 'process-gone' }
  recordFault(gate, { name: type, message: value, stack: `${type}: ${value}`, line, context })
}

/** Shells and some systems report signals as 128 plus their number. Windows has no signals and ends processes with code 1. */
const isTermination = (exitCode: number) =>
  process.platform === 'win32' ? exitCode === 1 : [constants.signals.SIGTERM, 128 + constants.signals.SIGTERM].includes(exitCode)
