import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

export type CallbackParams = Readonly<Record<string, string>>
type Waiting<Outcome> = {
  state: string
  /** The browser was back once: nobody else may bring anything. */
  isDelivered: boolean
  deliver: (params: CallbackParams | null) => void
  ended: Promise<Outcome>
}

/**
 * A sign-in that leaves for the person's browser and comes back to this computer. One waits at a time: whoever starts another ends it,
 * so that a tab that was closed, or never appeared, keeps nobody from trying again.
 */
export function createLoopbackSignIn<Outcome>({
  accepts = (params, state) => isSameText(params.state ?? '', state),
  onSettled,
  timedOut = () => new Error('Sign-in timed out'),
  timeoutMs,
}: {
  /** Whether what a browser brought is for the sign-in that waits with this state. */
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
    /** `received` brings the browser's parameters, or null once another sign-in, or the person, has ended this one. */
    start(run: (received: Promise<CallbackParams | null>, state: string) => Promise<Outcome>): Promise<Outcome> {
      supersede()
      const { promise: received, resolve, reject } = Promise.withResolvers<CallbackParams | null>()
      // Nobody may be listening yet when the time is up.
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

    /** Hands on what a browser brought, and answers how the sign-in ends; nothing, if none waits for it, or it was brought before. */
    receive(params: CallbackParams): Promise<Outcome> | undefined {
      if (!waiting || waiting.isDelivered || !accepts(params, waiting.state)) return undefined
      waiting.deliver(params)
      return waiting.ended
    },

    supersede,
    isWaiting: () => waiting !== undefined,
  }
}

/** Takes as long for any text, so that nobody can feel their way to the right one. */
function isSameText(one: string, other: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(one), digest(other))
}
