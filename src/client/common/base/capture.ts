import { serializeError } from '@tesselwick/shared/serialize-error.ts'
import type { CapturedException } from '../../../shared/bridge.ts'
import { api } from './bridge-api.ts'

/** What the window knows about how an error was caught. The main process adds more. */
type WindowCaptureContext = {
  /** False if nothing caught the error. */
  handled?: false
  mechanism?: 'onerror' | 'onunhandledrejection' | 'report'
  data?: Record<string, unknown>
  area?: string
  level?: string
  chatId?: string
  sessionId?: string
  messageId?: string
  modelId?: string
  providerId?: string
  rpcPath?: string
  toolCallId?: string
  toolName?: string
  componentStack?: string
}

const captured = new WeakMap<object, Promise<CapturedException | null>>()

/**
 * Records an error with the main process and returns its id. For an error that was recorded before, returns the first result, so that a
 * report about it doesn't create a second event. Null if the error wasn't accepted.
 */
export function captureOnce(error: unknown, context: WindowCaptureContext = {}): Promise<CapturedException | null> {
  const isObject = (typeof error === 'object' && error !== null) || typeof error === 'function'
  const earlier = isObject ? captured.get(error) : undefined
  if (earlier) return earlier
  console.error(error, ...(Object.keys(context).length ? [context] : []))
  const capture = Promise.try(() => api?.captureException({ context, error: serializeError(error) }) ?? null).catch(() => null)
  if (isObject) captured.set(error, capture)
  return capture
}

/** Records an error of the window. Never throws. */
export function captureException(error: unknown, context?: WindowCaptureContext): void {
  void captureOnce(error, context)
}

/** Records an error that was thrown while a component rendered. */
export function captureComponentError(error: unknown, info?: { componentStack?: string | null }): void {
  captureException(error, info?.componentStack ? { componentStack: info.componentStack } : undefined)
}
