import { joint } from '@tesselwick/shared/joint.ts'
import type { CaptureException } from '@tesselwick/shared/logger.ts'

/** Where and how an error was caught. */
export type CaptureContext = {
  /** The part of the app to which the error belongs. */
  area?: string
  /** Defaults to "generic". */
  mechanism?: string
  /** Whether the app could continue. Defaults to true. */
  handled?: boolean
  level?: string
  /** Additional data in any form. */
  data?: unknown
  chatId?: string
  componentStack?: string
  messageId?: string
  modelId?: string
  providerId?: string
  rpcPath?: string
  sessionId?: string
  toolCallId?: string
  toolName?: string
}

export type ExceptionRecorder = (error: unknown, context: CaptureContext) => void

/** How many errors are kept until something can record them. */
const MAX_WAITING = 50
const waiting: Parameters<ExceptionRecorder>[] = []
/** The function that stores errors. It is set at the start, before any room starts. */
export const exceptionRecorder = joint<ExceptionRecorder>('exceptionRecorder', (...captured) => {
  if (waiting.length < MAX_WAITING) waiting.push(captured)
})

/** Creates the function with which one part of the app records errors. It accepts anything that was thrown, and never throws itself. */
export function captureFor(area: string): CaptureException {
  return (error, context) => captureServerException(error, { area, ...context })
}

/** Records an error of the main process. Never throws. */
export const captureServerException = (error: unknown, context: CaptureContext = {}): void => {
  try {
    exceptionRecorder()(error, context)
  } catch {
    // Nobody is left to tell, and the code that failed must continue.
  }
}

/** Records the errors that were captured before recording was possible. */
export function recordWaiting(): void {
  for (const [error, context] of waiting.splice(0)) captureServerException(error, context)
}
