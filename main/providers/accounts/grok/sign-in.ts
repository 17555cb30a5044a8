/*
 * Signs a person in to Grok by device code: fetches the endpoints, requests a code, opens xAI's
 * page and polls until the code is approved, then stores the account with its subscription. One
 * sign-in at a time is current, held in `running`, from which the live status takes the code to
 * show. A newer call aborts the older one. The caller hears of an abort at once, while the steps
 * may still be unwinding, so they check the signal again before they show or save anything.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { GrokAccountsStatus, GrokSignIn } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { AIProviderConfigIdSchema, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { ulid } from 'ulid'
import { z } from 'zod'
import { logger } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { platformServices } from '../../../platform/services.ts'
import { mustBeKeepable, openInBrowser, SignInError, signInProblem } from '../../../platform/sign-in/browser-way.ts'
import { SafeAddressSchema, TokenError } from '../kept/token-request.ts'
import {
  accountStatus,
  grokAccountsStatus,
  grokGrants,
  grokRegistrations,
  readClaims,
  registrationFromTokens,
  withSubscription,
} from './accounts.ts'
import { fetchGrokSignInSetup, type GrokSignInSetup } from './setup.ts'
import { fetchSubscription } from './subscription.ts'
import { postForm, TokenResponseSchema, type TokenResponse } from './tokens.ts'

/**
 * Applies if the setup names no scope. `offline_access` asks for a refresh token; an account
 * without one is shown as signed out.
 */
const SCOPE = 'openid profile email offline_access'
const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code'

/**
 * A missing or implausible time doesn't stop the sign-in: an `expires_in` of 7200 is above the
 * limit and becomes 600, not 3600. The codes and the address are required.
 */
const DeviceSchema = z.object({
  device_code: z.string().min(1),
  user_code: z.string().min(1),
  verification_uri: SafeAddressSchema,
  /** In seconds. */
  expires_in: z.number().positive().max(3600).catch(600),
  interval: z.number().nonnegative().catch(5),
})
type Device = z.infer<typeof DeviceSchema>

type Running = { cancel: () => void; userCode?: string }
/**
 * Compared by identity, so a sign-in can tell whether a newer one has taken its place.
 */
let running: Running | undefined

export function liveGrokStatus(): GrokAccountsStatus {
  const userCode = running?.userCode
  return { accounts: grokAccountsStatus(), ...(userCode !== undefined && { pending: { userCode } }) }
}

/**
 * Signs in to the account that the person uses on xAI's page, where they enter the code shown in the status. Another call cancels the one
 * that waits.
 */
export async function signInToGrok(signal?: AbortSignal): Promise<GrokSignIn> {
  running?.cancel()
  const own = new AbortController()
  const current: Running = { cancel: () => own.abort() }
  running = current
  // Taken before the first wait, so that `keep` can tell if the person signed out after this
  // sign-in began.
  const begun = grokRegistrations.beginSignIn()
  signal?.addEventListener('abort', current.cancel, { once: true })
  // A signal that is already aborted fires no event, so the listener alone would miss it.
  if (signal?.aborted) own.abort()
  const show = (userCode: string) => {
    current.userCode = userCode
    publisher.publish('grok-account.updated', null)
  }
  try {
    // The catch belongs to the steps themselves: they may still fail after an abort has ended the
    // wait below, and that error must be handled too.
    const ended = signInSteps({ begun, own: own.signal, show }).catch((error: unknown) => failure(error, own.signal))
    return await untilAborted(ended, own.signal, () => ({ outcome: 'canceled' }))
  } finally {
    signal?.removeEventListener('abort', current.cancel)
    // A sign-in that was replaced must not clear its successor or its code.
    if (running === current) {
      running = undefined
      publisher.publish('grok-account.updated', null)
    }
  }
}

/** Cancels the waiting sign-in, which then returns "canceled". */
export const cancelGrokSignIn = () => running?.cancel()

/** Removes an account. xAI offers no way to end its session. */
export const signOutOfGrok = (id: AIProviderConfigId): Promise<{ revoked: boolean }> => grokGrants.signOut(id)

function failure(error: unknown, { aborted }: AbortSignal): GrokSignIn {
  // Comes first, because an abort surfaces as an error and would otherwise be logged and shown as
  // a failure.
  if (aborted) return { outcome: 'canceled' }
  if (error instanceof TokenError && error.code === 'access_denied') return { outcome: 'declined' }
  logger.warn('Grok sign-in failed', error)
  const isLate = error instanceof TokenError && error.code === 'expired_token'
  return { outcome: 'failed', error: isLate ? 'Sign-in timed out' : signInProblem(error, 'Grok') }
}

type Steps = { begun: number; own: AbortSignal; show: (userCode: string) => void }

async function signInSteps({ begun, own, show }: Steps): Promise<GrokSignIn> {
  await mustBeKeepable()
  const setup = await servedSetup(own)
  const { clientId, issuer } = setup
  const form = { client_id: clientId, scope: setup.scope ?? SCOPE }
  const device = DeviceSchema.parse(await postForm(setup.deviceURL ?? `${issuer}/device/code`, form, own))
  own.throwIfAborted()
  show(device.user_code)
  await openInBrowser(device.verification_uri)
  const tokens = await approvedTokens(device, setup, own)

  // Some answers may lack an ID token, so the access token's claims are tried next. Without a
  // subject, the account couldn't be recognized at the next sign-in.
  const subject = readClaims(tokens.id_token).subject ?? readClaims(tokens.access_token).subject
  if (!subject) throw new SignInError('xAI didn’t say whose account this is.')
  const subscription = await fetchSubscription(tokens.access_token, setup)
  // The subscription request doesn't take the signal, so a cancellation during it is noticed here.
  // Nothing waits between this check and `keep`, so none can slip in.
  own.throwIfAborted()
  grokRegistrations.keepSetup(setup)
  const { account } = grokRegistrations.keep({
    begun,
    subject,
    make(previous) {
      // Signing in again keeps the account's `id` and `addedAt`, and with them whatever refers to
      // the account by its id.
      const { addedAt, id } = previous ?? { addedAt: new Date().toISOString(), id: AIProviderConfigIdSchema.parse(ulid()) }
      const made = registrationFromTokens(tokens, { addedAt, clientId, id, issuer, subject }, previous)
      // Without an answer about the subscription, the tier known from before stays.
      return subscription ? withSubscription(made, subscription) : made
    },
  })
  if (!account) return { outcome: 'canceled' }
  grokGrants.grantOf(account.id).send({ type: 'signInEnded' })
  return { outcome: 'signed-in', account: accountStatus(account, grokRegistrations.all()) }
}

async function servedSetup(signal: AbortSignal): Promise<GrokSignInSetup> {
  const setup = await fetchGrokSignInSetup(signal)
  if (setup) return setup
  throw new SignInError(
    platformServices().apiBaseUrl()
      ? 'Signing in to Grok isn’t possible right now. Check your connection and try again.'
      : 'Signing in to Grok isn’t possible in this build of Tesselwick: it has no address to ask how.',
  )
}

/** Polls as often as xAI allows, until the person has entered the code or declined. */
async function approvedTokens(device: Device, { clientId, issuer }: GrokSignInSetup, signal: AbortSignal): Promise<TokenResponse> {
  // Measured on a clock that ignores changes to the computer's time.
  const until = performance.now() + device.expires_in * 1000
  let seconds = device.interval
  while (performance.now() < until) {
    // Waits before the first poll too. An abort rejects the wait outside the `try`, which ends the
    // loop.
    await wait(seconds * 1000, undefined, { ref: false, signal })
    try {
      const form = { client_id: clientId, device_code: device.device_code, grant_type: DEVICE_GRANT }
      return TokenResponseSchema.parse(await postForm(`${issuer}/token`, form, signal))
    } catch (error) {
      signal.throwIfAborted()
      const code = error instanceof TokenError ? error.code : undefined
      // The longer interval stays for all later polls: 5 seconds become 10, then 15.
      if (code === 'slow_down') seconds += 5
      // The connection may fail briefly while the person is busy in the browser.
      else if (code !== 'authorization_pending' && !isPassing(error)) throw error
    }
  }
  throw new Error('Sign-in timed out')
}

/**
 * `fetch` reports a lost connection as a `TypeError`. A successful answer that doesn't fit the
 * schema isn't passing and ends the sign-in.
 */
const isPassing = (error: unknown) =>
  error instanceof TypeError ||
  (error instanceof DOMException && error.name === 'TimeoutError') ||
  (error instanceof TokenError && (error.status >= 500 || error.status === 429))
