import { captureException } from './capture.ts'

const STACK_FRAMES = 50

/** Records errors that no code of the window handles. Call this once in each page. */
export function initExceptionCapture(): void {
  Error.stackTraceLimit = STACK_FRAMES
  watchResizeObservers()
  addEventListener('error', ({ error, message }) => {
    const observers = resizeLoopWitnesses(message)
    captureException(error ?? message, { handled: false, mechanism: 'onerror', ...(observers && { data: { observers } }) })
  })
  addEventListener('unhandledrejection', ({ reason }) => captureException(reason, { handled: false, mechanism: 'onunhandledrejection' }))
}

/** One call of a resize observer's callback. */
type Run = { at: number; created: string; targets: Element[] }

const KEPT_CALLBACKS = 50
const TARGETS_PER_CALLBACK = 3
/** A frame only takes longer if everything is slow. */
const FRAME_MS = 50

const runs: Run[] = []

/**
 * When observers keep resizing each other, the browser reports that without a stack. So every observer records its calls, and the error can
 * name those of its frame.
 */
function watchResizeObservers(): void {
  const Observer = globalThis.ResizeObserver as typeof ResizeObserver | undefined
  if (!Observer) return
  globalThis.ResizeObserver = class extends Observer {
    constructor(callback: ResizeObserverCallback) {
      const { stack } = new Error('Made here')
      super((entries, observer) => {
        const targets = entries.slice(0, TARGETS_PER_CALLBACK).map(({ target }) => target)
        runs.push({ at: performance.now(), created: placeOf(stack), targets })
        if (runs.length > KEPT_CALLBACKS) runs.shift()
        callback(entries, observer)
      })
    }
  }
}

/** Returns the observers that ran in the frame of a resize-loop error, the last first. Undefined for any other error. */
function resizeLoopWitnesses(message: string, now = performance.now()): string[] | undefined {
  if (!message.startsWith('ResizeObserver loop')) return undefined
  const ofFrame = runs.filter(({ at }) => now - at < FRAME_MS)
  return Array.from(new Set(ofFrame.toReversed().map(({ created, targets }) => `${targets.map(nameOf).join(', ')} (made ${created})`)))
}

/** Returns where an observer was created: the line of the stack after the message and the class above. */
const placeOf = (stack = '') => stack.split('\n')[2]?.trim() ?? 'at an unknown place'

function nameOf(element: Element): string {
  const { slot } = (element as HTMLElement).dataset
  return element.localName + (element.id ? `#${element.id}` : slot ? `[data-slot=${slot}]` : '')
}
