import { assign, createActor, fromPromise, setup } from 'xstate'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { platformServices } from '../../../platform/from-above.ts'
import { accountDir } from './installed-copy.ts'
import { startClaudeCodeSignIn, type ClaudeCodeSignIn } from './sign-in-link.ts'

/** How long a sign-in waits for the person. */
export const SIGN_IN_TIMEOUT_MS = 10 * 60_000

type Begun = { executablePath: string; signIn: ClaudeCodeSignIn }
type Event =
  | ({ type: 'started' } & Begun)
  | { type: 'cancel' }
  /** A code is being exchanged. */
  | { type: 'codePasted' }
  /** Claude turned the code down, with which the whole sign-in is spent. */
  | { type: 'codeRefused' }
  /** The paste was no code of this sign-in, which still waits. */
  | { type: 'codeUnusable' }

const machine = setup({
  types: { context: {} as { begun?: Begun | undefined; isFinishing: boolean }, events: {} as Event },
  actors: {
    complete: fromPromise<void, Begun | undefined>(({ input }) => input?.signIn.completion ?? Promise.resolve()),
    begin: fromPromise<Begun, Begun | undefined>(async ({ input, signal }) => {
      if (!input) throw new Error('No sign-in was refused')
      const { executablePath } = input
      const signIn = await startClaudeCodeSignIn(accountDir(), executablePath, SIGN_IN_TIMEOUT_MS)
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

/** The one sign-in that can be in progress. */
export const signInActor = createActor(machine, {
  clock: {
    // A sign-in that waits must not keep the app from ending.
    setTimeout: (run: () => void, ms: number) => setTimeout(run, ms).unref(),
    clearTimeout: (timer: NodeJS.Timeout) => clearTimeout(timer),
  },
})
signInActor.subscribe(() => publisher.publish('claude-account.updated', null))
signInActor.start()

let attempts = 0

/** Gives up the sign-in in progress, in whichever of its steps it is. The answer tells whether another one, or a sign-out, came since. */
export function newAttempt(): () => boolean {
  const own = ++attempts
  signInActor.send({ type: 'cancel' })
  return () => own !== attempts
}

export function signInProgress(): { signingIn?: true; finishing?: true; signInLink?: string } {
  const { context, value } = signInActor.getSnapshot()
  if (value === 'idle') return {}
  if (value === 'replacing' || !context.begun) return { signingIn: true }
  return { signingIn: true, signInLink: context.begun.signIn.linkForAnotherDevice, ...(context.isFinishing && { finishing: true }) }
}
