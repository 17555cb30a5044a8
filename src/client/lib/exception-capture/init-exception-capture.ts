import { captureException } from './capture.ts'
import { resizeLoopWitnesses, watchResizeObservers } from './resize-observers.ts'

/** As many frames as are kept of an error. */
const STACK_FRAMES = 50

/** Captures what no code of the window handled. Called once for each page. */
export function initExceptionCapture(): void {
  Error.stackTraceLimit = STACK_FRAMES
  watchResizeObservers()
  addEventListener('error', ({ error, message }) => {
    const observers = resizeLoopWitnesses(message)
    captureException(error ?? message, { handled: false, mechanism: 'onerror', ...(observers && { data: { observers } }) })
  })
  addEventListener('unhandledrejection', ({ reason }) => captureException(reason, { handled: false, mechanism: 'onunhandledrejection' }))
}
