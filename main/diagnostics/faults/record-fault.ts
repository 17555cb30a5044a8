import type { CaptureContext } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { buildMainExceptionEvent } from '../exceptions/capture.ts'
import { recordExceptionEvent } from '../exceptions/exception-store.ts'
import type { FaultGate } from './fault-gate.ts'

/** Records a fault that wasn't thrown by the app's code. The place where it was noticed serves as its stack. */
export function recordFault(
  gate: FaultGate,
  fault: { name: string; message: string; stack: string; line: string; context: CaptureContext },
) {
  const { context, line, message, name, stack } = fault
  const error = Object.assign(new Error(message), { name, stack })
  gate.handle(error, () => {
    const event = gate.admit(buildMainExceptionEvent(error, { ...context, handled: false }))
    if (!event) return
    logger.error(line)
    recordExceptionEvent(event)
  })
}
