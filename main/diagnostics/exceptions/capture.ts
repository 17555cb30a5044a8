import type { SerializedError } from '@tesselwick/shared/serialize-error.ts'
import { z } from 'zod'
import type { CapturedException } from '../../../src/shared/bridge.ts'
import { exceptionRecorder, recordWaiting, type CaptureContext } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { currentBreadcrumbs } from '../logging/breadcrumbs.ts'
import { createRepeatLimiter } from '../logging/repeat-limiter.ts'
import { buildExceptionEvent, ForwardedException } from './build-event.ts'
import { eventContexts, eventPaths, getCaptureEnvironment, setCaptureEnvironment, type CaptureEnvironment } from './environment.ts'
import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'
import { recordExceptionEvent } from './exception-store.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { formatExceptionEvent } from './format-event.ts'

/** The channel on which windows report exceptions and get back the recorded event's ids. */
const CAPTURE_EXCEPTION_CHANNEL = 'capture-exception'

/** Starts recording everything that is captured in the main process, including what was captured before this call. */
export function startExceptionCapture(environment: CaptureEnvironment): void {
  setCaptureEnvironment(environment)
  exceptionRecorder.from(recordException).give()
  recordWaiting()
}

let isRecording = false

function recordException(thrown: unknown, context: CaptureContext): void {
  // Reading an error can run its own code, which could capture again, endlessly.
  if (isRecording) return
  isRecording = true
  try {
    const isOffline = getCaptureEnvironment().platformApiAnswers?.() === false
    if (isOffline && isExpectedNetworkError(thrown)) return
    const event = tryToBuild(thrown, context)
    if (!event) return
    recordExceptionEvent(event)
    logEvent(event)
  } finally {
    isRecording = false
  }
}

function tryToBuild(thrown: unknown, context: CaptureContext) {
  try {
    return buildMainExceptionEvent(thrown, context)
  } catch (failure) {
    logger.error('Could not build an exception event', thrown, failure)
    return undefined
  }
}

/** Builds the event for anything caught in the main process, with its breadcrumbs and the current environment. */
export function buildMainExceptionEvent(thrown: unknown, context: CaptureContext = {}, defaultArea?: string): ExceptionEvent {
  return buildExceptionEvent(thrown, {
    breadcrumbs: currentBreadcrumbs(),
    context,
    contexts: eventContexts(),
    defaultArea,
    paths: eventPaths(),
  })
}

const mayLog = createRepeatLimiter({ intervalMs: 60_000, limit: 3 })

function logEvent(event: ExceptionEvent) {
  const { allowed, suppressed } = mayLog(event.fingerprint)
  if (!allowed) return
  const again = suppressed ? ` (and ${suppressed} more like it before)` : ''
  logger.scope('exception').error(formatExceptionEvent(event, { breadcrumbs: 0 }) + again)
}

const text = z.string().optional()
const SerializedErrorSchema: z.ZodType<SerializedError> = z.lazy(() =>
  z.object({
    type: z.string(),
    value: z.string(),
    stack: text,
    data: z.record(z.string(), z.unknown()).optional(),
    links: z
      .array(z.object({ error: SerializedErrorSchema, source: z.string() }))
      .max(10)
      .optional(),
    synthetic: z.literal(true).optional(),
  }),
)
const CapturePayloadSchema = z.object({
  error: SerializedErrorSchema,
  context: z
    .object({
      area: text,
      mechanism: text,
      handled: z.boolean().optional(),
      level: text,
      data: z.unknown().optional(),
      chatId: text,
      componentStack: text,
      messageId: text,
      modelId: text,
      providerId: text,
      rpcPath: text,
      sessionId: text,
      toolCallId: text,
      toolName: text,
    })
    .optional(),
})

/**
 * Records what a window caught. Returns the ids by which a report can refer to it, or null if the payload isn't valid. Throws if no event
 * can be built, so that the window knows that nothing was recorded.
 */
export function captureWindowException(payload: unknown): CapturedException | null {
  const parsed = CapturePayloadSchema.safeParse(payload)
  if (!parsed.success) return null
  const event = buildMainExceptionEvent(new ForwardedException(parsed.data.error, 'renderer'), parsed.data.context, 'window')
  recordExceptionEvent(event)
  logEvent(event)
  return { fingerprint: event.fingerprint, id: event.id }
}

/** Call once, at the start. `answer` registers a handler for requests from windows. */
export function serveRendererExceptions(answer: (channel: string, handler: (payload: unknown) => unknown) => void): void {
  answer(CAPTURE_EXCEPTION_CHANNEL, captureWindowException)
}
