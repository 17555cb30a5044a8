import { joint } from '@tesselwick/shared/joint.ts'
import type { CaptureException } from '@tesselwick/shared/logger.ts'

/** Where and how an error was caught. Every field is optional. */
export type CaptureContext = {
  /** The part of the app it belongs to. */
  area?: string
  /** "generic" when absent. */
  mechanism?: string
  /** True when absent: the app went on. */
  handled?: boolean
  level?: string
  /** Further facts, of any shape. */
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

/** Errors captured before anything can record them are kept for it, up to this many. */
const MAX_WAITING = 50
const waiting: Parameters<ExceptionRecorder>[] = []
/** Given at the start, before any room, by what keeps the events. */
export const exceptionRecorder = joint<ExceptionRecorder>('exceptionRecorder', (...captured) => {
  if (waiting.length < MAX_WAITING) waiting.push(captured)
})

/** A capture function for one part of the app. It takes anything thrown, answers nothing and never throws. */
export function captureFor(area: string): CaptureException {
  return (error, context) => captureServerException(error, { area, ...context })
}

/** Records an error of the main process for later inspection. It never throws. */
export const captureServerException = (error: unknown, context: CaptureContext = {}): void => {
  try {
    exceptionRecorder()(error, context)
  } catch {
    // There is nobody left to tell; the code that failed goes on.
  }
}

/** Records what was captured before anything could. */
export function recordWaiting(): void {
  for (const [error, context] of waiting.splice(0)) captureServerException(error, context)
}
