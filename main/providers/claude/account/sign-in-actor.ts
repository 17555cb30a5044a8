/*
 * Holds the state of the one Claude sign-in and publishes a message when it changes. A started
 * sign-in waits until it completes, is canceled or times out. A refused code moves it to a step
 * that starts a fresh sign-in with the same program and then waits again. Callers send events to
 * the actor, take a number through newAttempt to notice when they have been overtaken, and read
 * the progress from the snapshot.
 */
import { assign, createActor, fromPromise, setup } from 'xstate'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { platformServices } from '../../../platform/services.ts'
import { accountDir } from './installed-copy.ts'
import { startClaudeCodeSignIn, type ClaudeCodeSignIn } from './sign-in-link.ts'

/**
 * Limits both the waiting state and the session behind it. Each new link gets the full ten
 * minutes, because entering the waiting state restarts the timer.
 */
export const SIGN_IN_TIMEOUT_MS = 10 * 60_000

type Begun = { executablePath: string; signIn: ClaudeCodeSignIn }
type Event =
  | ({ type: 'started' } & Begun)
  | { type: 'cancel' }
  /** A code is being exchanged. */
  | { type: 'codePasted' }
  /** Claude rejected the code, which ends the whole sign-in. */
  | { type: 'codeRefused' }
  /** The pasted text isn't a code of this sign-in, which continues to wait. */
  | { type: 'codeUnusable' }

const machine = setup({
  types: { context: {} as { begun?: Begun | undefined; isFinishing: boolean }, events: {} as Event },
  actors: {
    complete: fromPromise<void, Begun | undefined>(({ input }) => input?.signIn.completion ?? Promise.resolve()),
    begin: fromPromise<Begun, Begun | undefined>(async ({ input, signal }) => {
      if (!input) throw new Error('No sign-in was refused')
      const { executablePath } = input
      const signIn = await startClaudeCodeSignIn(accountDir(), executablePath, SIGN_IN_TIMEOUT_MS)
      // Leaving the replacing state doesn't stop the start that is under way. Its result would
      // then reach nobody, so the new sign-in has to be ended here.
      if (signal.aborted) signIn.cancel()
      return { executablePath, signIn }
    }),
  },
  delays: { timeout: SIGN_IN_TIMEOUT_MS },
}).createMachine({
  context: { isFinishing: false },
  initial: 'idle',
  states: {
    idle: {
      entry: assign({ begun: undefined, isFinishing: false }),
      on: { started: { target: 'waiting', actions: assign({ begun: ({ event }) => event }) } },
    },
    waiting: {
      // Runs on every way out, including a restart by another "started" event. Exit actions come
      // before the transition's own, so the context still holds the old sign-in here.
      exit: ({ context }) => context.begun?.signIn.cancel(),
      invoke: {
        src: 'complete',
        input: ({ context }) => context.begun,
        onDone: { target: 'idle', actions: () => platformServices().comeForward() },
        onError: [{ guard: ({ context }) => context.isFinishing, target: 'replacing' }, { target: 'idle' }],
      },
      after: { timeout: 'idle' },
      on: {
        cancel: 'idle',
        started: { target: 'waiting', reenter: true, actions: assign({ begun: ({ event }) => event, isFinishing: false }) },
        codePasted: { actions: assign({ isFinishing: true }) },
        codeUnusable: { actions: assign({ isFinishing: false }) },
        codeRefused: 'replacing',
      },
    },
    replacing: {
      entry: assign({ isFinishing: false }),
      invoke: {
        src: 'begin',
        // This is still the refused sign-in, of which only the program's path is used again.
        input: ({ context }) => context.begun,
        onDone: { target: 'waiting', actions: assign({ begun: ({ event }) => event.output }) },
        onError: { target: 'idle', actions: ({ event }) => logger.warn("Couldn't start Claude sign-in", event.error) },
      },
      on: {
        cancel: 'idle',
        started: { target: 'waiting', actions: assign({ begun: ({ event }) => event }) },
      },
    },
  },
})

/** There can be only one sign-in at a time. */
export const signInActor = createActor(machine, {
  clock: {
    // A waiting sign-in must not keep the app running.
    setTimeout: (run: () => void, ms: number) => setTimeout(run, ms).unref(),
    clearTimeout: (timer: NodeJS.Timeout) => clearTimeout(timer),
  },
})
signInActor.subscribe(() => publisher.publish('claude-account.updated', null))
signInActor.start()

let attempts = 0

/**
 * Cancels the sign-in in progress, whichever step it is at. The returned function tells whether another sign-in or a sign-out has come
 * since.
 */
export function newAttempt(): () => boolean {
  // Counting comes before the cancel event, so whoever reacts to that event already sees the
  // earlier attempt as over. If an attempt has number 1 and another call raises the count to 2,
  // the first one's function returns true from then on.
  const own = ++attempts
  signInActor.send({ type: 'cancel' })
  return () => own !== attempts
}

export function signInProgress(): { signingIn?: true; finishing?: true; signInLink?: string } {
  const { context, value } = signInActor.getSnapshot()
  if (value === 'idle') return {}
  // While a replacement is being started, the context still holds the refused sign-in, whose link
  // must not be offered again.
  if (value === 'replacing' || !context.begun) return { signingIn: true }
  return { signingIn: true, signInLink: context.begun.signIn.linkForAnotherDevice, ...(context.isFinishing && { finishing: true }) }
}
