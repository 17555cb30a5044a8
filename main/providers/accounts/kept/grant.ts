import type { AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { assign, createActor, fromPromise, setup, toPromise, waitFor, type ActorRefFrom } from 'xstate'
import { captureServerException } from '../../../base/capture-exception.ts'
import { withoutTokens, type Registration, type Registrations } from './registrations.ts'

/** How long before it expires a token is replaced. */
const REFRESH_MARGIN_MS = 5 * 60_000
export const MAX_REFRESH_BACKOFF_MS = 5 * 60_000
/** The longest that a request waits for an expired token to be replaced. */
const EXPIRED_REFRESH_WAIT_MS = 15_000
const LEAST_DELAY_MS = 1000
/** Timers can't wait longer than 24 days. */
const LONGEST_DELAY_MS = 24 * 60 * 60_000

/**
 * `replaced`: the account changed during the request, so the answer was dropped. `ended`: the person must sign in again. `not-yet`: the
 * provider allows no request before a later time. `failed`: the tokens stay, and another attempt follows.
 */
export type RefreshOutcome = 'ended' | 'failed' | 'not-yet' | 'refreshed' | 'replaced'

type Refreshed = Pick<Registration, 'expiresAt' | 'refreshToken'> & { earliestRefreshAt?: number | undefined }
const dueAt = ({ earliestRefreshAt = 0, expiresAt = 0 }: Refreshed) => Math.max(expiresAt - REFRESH_MARGIN_MS, earliestRefreshAt)
export const isDue = (account: Refreshed, now = Date.now()) => account.refreshToken !== undefined && dueAt(account) <= now
/** Without a margin: a token is valid until exactly the time that it names. */
export const isExpired = ({ expiresAt }: Refreshed, now = Date.now()) => expiresAt === undefined || expiresAt <= now

export function refreshDelayMs(account: Refreshed, failures: number, now = Date.now()): number {
  const backOff = failures === 0 ? 0 : Math.min(1000 * 2 ** failures, MAX_REFRESH_BACKOFF_MS)
  return Math.max(dueAt(account) - now, LEAST_DELAY_MS, backOff)
}

type GrantWork = {
  refreshTokens: (id: AIProviderConfigId) => Promise<RefreshOutcome>
  /** Removes the account before waiting for anything. Returns whether the provider has ended the session too. */
  forgetAndRevoke: (id: AIProviderConfigId) => Promise<{ revoked: boolean }>
}
type Context = {
  id: AIProviderConfigId
  ended?: Ended
  /** The number of consecutive refreshes that failed or brought no lasting token, and when the last one did, by a monotonic clock. */
  failures: number
  failedAt: number
  refused?: string | undefined
  signIns: number
}
type Event =
  | { type: 'refreshDue' }
  /** The provider refused this token. */
  | { type: 'sessionRefused'; accessToken: string }
  | { type: 'signInStarted' | 'signInEnded' }
  | { type: 'signOut' }
type Ended = { revoked: boolean } | { error: unknown }

/** Keeps accounts' tokens fresh. Each account has at most one refresh running, and signing out ends them all. */
export function createGrants<Kept extends Registration>(
  registrations: Pick<Registrations<Kept, unknown>, 'all' | 'find' | 'saveUnlessReplaced'>,
  { forgetAndRevoke, refreshTokens }: GrantWork,
) {
  /** While the person is signing in again, a token is replaced only once it has expired. */
  function mayRefresh({ failedAt, id, signIns }: Context): boolean {
    const account = registrations.find(id)
    if (!account || !isDue(account)) return false
    const hasJustFailed = performance.now() - failedAt < LEAST_DELAY_MS
    return !hasJustFailed && (signIns === 0 || isExpired(account))
  }

  /** Otherwise a token that is due again as soon as it arrives would be replaced endlessly. */
  function isStillDue({ id }: Context): boolean {
    const account = registrations.find(id)
    return account !== undefined && isDue(account)
  }

  function endRefusedSession({ id, refused }: Context) {
    const account = registrations.find(id)
    if (refused !== undefined && account?.accessToken === refused)
      registrations.saveUnlessReplaced({ next: withoutTokens(account), spent: account })
  }

  const grantMachine = setup({
    types: { context: {} as Context, events: {} as Event, input: {} as { id: AIProviderConfigId }, output: {} as Ended },
    actors: {
      refresh: fromPromise<RefreshOutcome, { id: AIProviderConfigId }>(({ input }) => refreshTokens(input.id)),
      revoke: fromPromise<{ revoked: boolean }, { id: AIProviderConfigId }>(({ input }) => forgetAndRevoke(input.id)),
    },
    delays: {
      refreshDelay({ context: { failures, id } }) {
        const account = registrations.find(id)
        return account ? Math.min(refreshDelayMs(account, failures), LONGEST_DELAY_MS) : MAX_REFRESH_BACKOFF_MS
      },
    },
    guards: {
      hasSession: ({ context }) => registrations.find(context.id)?.refreshToken !== undefined,
      isDue: ({ context }) => mayRefresh(context),
    },
  }).createMachine({
    context: ({ input }) => ({ id: input.id, failures: 0, failedAt: -Infinity, signIns: 0 }),
    initial: 'active',
    states: {
      active: {
        initial: 'waiting',
        on: {
          signOut: 'revoking',
          signInStarted: { actions: assign({ signIns: ({ context }) => context.signIns + 1 }) },
          signInEnded: { actions: assign({ signIns: ({ context }) => Math.max(0, context.signIns - 1) }) },
        },
        states: {
          waiting: {
            entry: [({ context }) => endRefusedSession(context), assign({ refused: undefined })],
            after: {
              refreshDelay: [
                { guard: 'isDue', target: 'refreshing' },
                { guard: 'hasSession', target: 'waiting', reenter: true },
              ],
            },
            on: {
              refreshDue: { guard: 'isDue', target: 'refreshing' },
              sessionRefused: { actions: assign({ refused: ({ event }) => event.accessToken }), target: 'waiting', reenter: true },
              // The new sign-in's tokens have their own expiry, so start waiting again.
              signInEnded: {
                actions: assign({ failures: 0, failedAt: -Infinity, signIns: ({ context }) => Math.max(0, context.signIns - 1) }),
                target: 'waiting',
                reenter: true,
              },
            },
          },
          refreshing: {
            // The running refresh may bring a valid token. The session ends only if the refused one is still in use afterwards.
            on: { sessionRefused: { actions: assign({ refused: ({ event }) => event.accessToken }) } },
            invoke: {
              src: 'refresh',
              input: ({ context }) => ({ id: context.id }),
              onDone: [
                {
                  guard: ({ context, event }) => event.output === 'failed' || isStillDue(context),
                  actions: assign({ failures: ({ context }) => context.failures + 1, failedAt: () => performance.now() }),
                  target: 'waiting',
                },
                { actions: assign({ failures: 0 }), target: 'waiting' },
              ],
              onError: {
                actions: assign({ failures: ({ context }) => context.failures + 1, failedAt: () => performance.now() }),
                target: 'waiting',
              },
            },
          },
        },
      },
      revoking: {
        invoke: {
          src: 'revoke',
          input: ({ context }) => ({ id: context.id }),
          onDone: { actions: assign({ ended: ({ event }) => event.output }), target: 'ended' },
          onError: { actions: assign({ ended: ({ event }) => ({ error: event.error }) }), target: 'ended' },
        },
      },
      ended: { type: 'final' },
    },
    output: ({ context }) => context.ended ?? { revoked: false },
  })

  type Grant = ActorRefFrom<typeof grantMachine>
  const grants = new Map<string, Grant>()

  function grantOf(id: AIProviderConfigId): Grant {
    const running = grants.get(id)
    if (running) return running
    const grant = createActor(grantMachine, { clock: quietClock, input: { id } })
    grants.set(id, grant)
    grant.subscribe({
      complete: () => void grants.delete(id),
      error(error) {
        grants.delete(id)
        captureServerException(error, { area: 'ai-gateway' })
      },
    })
    grant.start()
    return grant
  }

  const settled = (grant: Grant, signal?: AbortSignal) =>
    waitFor(grant, (snapshot) => !snapshot.matches({ active: 'refreshing' }), { signal, timeout: EXPIRED_REFRESH_WAIT_MS }).catch(() => {
      // The request continues with the existing token. If the caller aborted the wait, it knows.
    })

  return {
    grantOf,
    settled,
    /** Keeps all accounts fresh from now on, including those that aren't in use. */
    start() {
      for (const { id } of registrations.all()) grantOf(id)
    },
    stop() {
      for (const grant of grants.values()) grant.stop()
      grants.clear()
    },
    /** Replaces the expired token of an account, or of all, and waits for it. Returns at once for any other id. */
    async refreshExpired(accountId?: string, signal?: AbortSignal): Promise<void> {
      const named = registrations.all().filter(({ id }) => accountId === undefined || id === accountId)
      const expired = named.filter((account) => account.refreshToken !== undefined && isExpired(account))
      await Promise.all(
        expired.map(({ id }) => {
          const grant = grantOf(id)
          grant.send({ type: 'refreshDue' })
          return settled(grant, signal)
        }),
      )
    },
    /** Replaces a token that the provider rejects although it hasn't expired by this computer's clock. */
    async renew(id: AIProviderConfigId): Promise<void> {
      const account = registrations.find(id)
      if (account?.refreshToken === undefined) return
      registrations.saveUnlessReplaced({ next: { ...account, earliestRefreshAt: undefined, expiresAt: 0 }, spent: account })
      grantOf(id).send({ type: 'refreshDue' })
      await settled(grantOf(id))
    },
    /** Throws if the account couldn't be removed. */
    async signOut(id: AIProviderConfigId): Promise<{ revoked: boolean }> {
      const grant = grantOf(id)
      const ended = toPromise(grant)
      grant.send({ type: 'signOut' })
      const output = await ended
      if ('error' in output) throw output.error
      return output
    },
  }
}

/** Timers that don't keep the process running. */
const quietClock = {
  setTimeout: (run: (...args: unknown[]) => void, ms: number) => setTimeout(run, ms).unref(),
  clearTimeout: (timer: NodeJS.Timeout) => clearTimeout(timer),
}
