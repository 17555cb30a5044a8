import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

export type CallbackParams = Readonly<Record<string, string>>
type Waiting<Outcome> = {
  state: string
  /** Set once the browser has returned, after which nothing more is accepted. */
  isDelivered: boolean
  deliver: (params: CallbackParams | null) => void
  ended: Promise<Outcome>
}

/**
 * A sign-in that goes through the person's browser and returns to this computer. Only one waits at a time: starting another cancels it, so
 * that the person can try again even if the browser's tab was closed or never appeared.
 */
export function createLoopbackSignIn<Outcome>({
  accepts = (params, state) => isSameText(params.state ?? '', state),
  onSettled,
  timedOut = () => new Error('Sign-in timed out'),
  timeoutMs,
}: {
  /** Whether what a browser brought belongs to the waiting sign-in with this state. */
  accepts?: (params: CallbackParams, state: string) => boolean
  onSettled?: () => void
  timedOut?: () => Error
  timeoutMs?: number
} = {}) {
  let waiting: Waiting<Outcome> | undefined

  function supersede() {
    waiting?.deliver(null)
    waiting = undefined
  }

  return {
    /** `received` resolves to the browser's parameters, or to null if the person or another sign-in canceled this one. */
    start(run: (received: Promise<CallbackParams | null>, state: string) => Promise<Outcome>): Promise<Outcome> {
      supersede()
      const { promise: received, resolve, reject } = Promise.withResolvers<CallbackParams | null>()
      // The promise may reject before anyone awaits it.
      received.catch(() => {})
      const timer = timeoutMs === undefined ? undefined : setTimeout(() => reject(timedOut()), timeoutMs).unref()
      const state = randomBytes(32).toString('base64url')
      const own: Waiting<Outcome> = {
        state,
        isDelivered: false,
        deliver(params) {
          own.isDelivered = true
          clearTimeout(timer)
          resolve(params)
        },
        ended: Promise.resolve()
          .then(() => run(received, state))
          .finally(() => {
            clearTimeout(timer)
            if (waiting === own) waiting = undefined
            onSettled?.()
          }),
      }
      waiting = own
      return own.ended
    },

    /**
     * Passes on what a browser brought, and resolves to the sign-in's result. Undefined if no sign-in is waiting for it, or it was already
     * received.
     */
    receive(params: CallbackParams): Promise<Outcome> | undefined {
      if (!waiting || waiting.isDelivered || !accepts(params, waiting.state)) return undefined
      waiting.deliver(params)
      return waiting.ended
    },

    supersede,
    isWaiting: () => waiting !== undefined,
  }
}

/** Compares in constant time, so that nobody can guess the text bit by bit. */
function isSameText(one: string, other: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(one), digest(other))
}
