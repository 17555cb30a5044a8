import { ORPCError } from '@orpc/client'
import type { ConnectResult } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'

/** `signing-in`: waits for the person to sign in with the browser. `checking`: signed in, and the plan is being tested. */
export type ConnectPhase = 'signing-in' | 'checking'

export type ConnectAttempt<Input> = {
  run: (attempt: { input: Input | undefined; setPhase: (phase: ConnectPhase) => void; signal: AbortSignal }) => Promise<ConnectResult>
  /** Ends the sign-in that is waiting in the main process. */
  onCancel: () => Promise<unknown>
}

/**
 * Connects an account, one attempt at a time. An attempt may end by its result, by the person, by another start or because its surface
 * closes. Anything that it produces after that is ignored.
 */
export function createConnectFlow<Input>({ onCancel, run }: ConnectAttempt<Input>) {
  type Running = { abort: AbortController; end: (result: ConnectResult | undefined) => void; phase: ConnectPhase }
  let current: Running | undefined
  const listeners = new Set<() => void>()
  const tell = () => listeners.forEach((listener) => listener())

  const giveUp = (result: ConnectResult | undefined) => {
    const given = current
    if (!given) return
    current = undefined
    // Only cancel a sign-in that is still in progress. Otherwise this would end one that another surface has started since.
    if (given.phase === 'signing-in') onCancel().catch(() => {}) // The connection to the main process is lost, which ends the sign-in too.
    given.abort.abort()
    given.end(result)
    tell()
  }

  return {
    /** Returns how the attempt ended, or undefined if another attempt replaced it or its surface closed. */
    start: (input?: Input): Promise<ConnectResult | undefined> => {
      giveUp(undefined)
      const { promise, resolve } = Promise.withResolvers<ConnectResult | undefined>()
      const own: Running = { abort: new AbortController(), end: resolve, phase: 'signing-in' }
      current = own
      const finish = (result: ConnectResult) => {
        if (current !== own) return
        current = undefined
        tell()
        resolve(result)
      }
      const setPhase = (phase: ConnectPhase) => {
        own.phase = phase
        tell()
      }
      run({ input, setPhase, signal: own.abort.signal }).then(finish, (error: unknown) => finish(failedWith(error)))
      tell()
      return promise
    },
    /** The person cancels the attempt. */
    cancel: () => giveUp({ outcome: { kind: 'canceled' } }),
    /** The surface has closed, so nobody needs the result. */
    drop: () => giveUp(undefined),
    phase: (): ConnectPhase | undefined => current?.phase,
    subscribe: (listener: () => void): (() => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

/** Only errors that a procedure declares have messages for people. */
const failedWith = (error: unknown): ConnectResult => ({
  outcome: {
    kind: 'failed',
    message: messageOf(error),
    ...(error instanceof ORPCError && error.defined && { isForPerson: true }),
  },
})
