/*
 * Exercises sign-in, subscription checks and token renewal for Grok accounts against a test issuer
 * whose answers can be replaced path by path. Each test gets a new issuer and freshly opened keys,
 * then signs in through the real flow, so the accounts under test are made by the code itself.
 * Tests steer the order of events with promises: a held answer freezes one operation at a known
 * point while another runs. Results are read from the public status, the provider configs or the
 * stored registrations.
 */
import { call } from '@orpc/server'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProcedureContext } from '../../../base/procedures.ts'
import { onSignedOut, type SignedOutAccount } from '../../../platform/sign-in/signed-out.ts'
import { openKeysForTest } from '../../../base/keys/key-protector.fixture.ts'
import { startIssuer } from '../issuer.fixture.ts'
import { MAX_REFRESH_BACKOFF_MS, refreshDelayMs } from '../kept/grant.ts'
import { grokAccount } from '../procedures.ts'
import { checkGrokSubscriptions, grokAccountProviderConfigs, grokAccountsStatus, grokRegistrations, verifyGrokAccount } from './accounts.ts'
import { cancelGrokSignIn, liveGrokStatus, signInToGrok, signOutOfGrok } from './sign-in.ts'
import { spellTier } from './subscription.ts'

let issuer: Awaited<ReturnType<typeof startIssuer>>
/**
 * Written by the listener below, and only for Grok accounts; the `&&` there skips the assignment
 * for other types.
 */
let signedOut: readonly SignedOutAccount[]
beforeEach(async () => {
  issuer = await startIssuer()
  openKeysForTest()
  onSignedOut((type, accounts) => type === 'grok-account' && (signedOut = accounts))
})
afterEach(() => issuer.close())

/**
 * Reads the store anew at each call, so it shows the tokens as they are now. Keep a value in a
 * constant to compare before and after.
 */
const first = () => grokRegistrations.all()[0]
/**
 * Edits the stored account directly, for example to let its token expire. The account just read is
 * passed as `spent`, the same way a refresh saves its result.
 */
function change(changes: object) {
  const account = first()
  grokRegistrations.saveUnlessReplaced({ next: { ...account, ...changes }, spent: account })
}
/**
 * An OAuth refusal: status 400 with the code in the body. Polling decides by that code, so this
 * also serves for `access_denied` and `expired_token`, which end the sign-in.
 */
const pending = (error: string) => ({ status: 400, body: { error } })

test('the code is shown while the person enters it, and the account has its plan', async () => {
  const { promise: entered, resolve: enter } = Promise.withResolvers<void>()
  let asked = 0
  const whenEntered = issuer.tokenAnswer
  issuer.answer('/xai/token', async (request) => {
    // The first poll is told to wait and the second gets a 429 without an OAuth code; polling must
    // outlast both. The third is held until `enter` is called, which keeps the sign-in pending
    // while its status is checked.
    if (++asked < 3) return asked === 1 ? pending('authorization_pending') : { status: 429, body: 'Too many requests' }
    await entered
    return whenEntered(request)
  })
  const ended = signInToGrok()
  await vi.waitFor(() => expect(asked).toBe(3))
  expect(liveGrokStatus()).toEqual({ accounts: [], pending: { userCode: 'ABCD-EFGH' } })
  expect(issuer.opened.map(({ pathname }) => pathname)).toEqual(['/xai/device'])
  enter()
  const account = {
    id: expect.any(String),
    email: 'robin@example.com',
    label: 'robin@example.com',
    plan: 'SuperGrok Monthly',
    state: 'signed-in',
  }
  // By the time the result arrives, the sign-in has cleared itself, so the status that follows has
  // no `pending`.
  expect(await ended).toEqual({ outcome: 'signed-in', account })
  expect(liveGrokStatus()).toEqual({ accounts: [account] })
  expect(grokAccountProviderConfigs()).toMatchObject([{ baseURL: `${issuer.url}/v1`, displayName: 'Grok', type: 'grok-account' }])
})

test.each<{ name: string; given: () => unknown; ends: object }>([
  { name: 'turned down', given: () => issuer.answer('/xai/token', pending('access_denied')), ends: { outcome: 'declined' } },
  { name: 'left too long', given: () => issuer.answer('/xai/token', pending('expired_token')), ends: { error: 'Sign-in timed out' } },
  {
    name: 'given up while it waits',
    // Cancels before it answers, so the poll returns to a sign-in that is already aborted and must
    // not wait for another round.
    given: () => issuer.answer('/xai/token', () => (cancelGrokSignIn(), pending('authorization_pending'))),
    ends: { outcome: 'canceled' },
  },
  {
    name: 'given up once it was approved',
    // By now the tokens have been issued, but the account is saved only after the subscription
    // answer. The abort check between the two keeps it out of the store.
    given: () => issuer.answer('/xai/user', () => (cancelGrokSignIn(), { body: { subscriptionTier: null } })),
    ends: { outcome: 'canceled' },
  },
  {
    name: 'without a code',
    // The code is requested once, before polling begins. A 503 that a poll would survive therefore
    // ends the sign-in here.
    given: () => issuer.answer('/xai/device/code', { status: 503 }),
    ends: { error: 'Grok token request failed (503)' },
  },
  {
    name: 'with the platform down',
    given: () => issuer.answer('/grok/sign-in-setup', { status: 500 }),
    ends: { error: expect.stringContaining('right now') },
  },
])('a sign-in $name ends once, with an explanation, and leaves nothing behind', async ({ ends, given }) => {
  given()
  // An entry with an `error` expects the outcome `failed`. The others bring their own `outcome`,
  // which replaces the default when `ends` is spread over it.
  expect(await signInToGrok()).toMatchObject({ outcome: 'error' in ends ? 'failed' : '', ...ends })
  expect(liveGrokStatus()).toEqual({ accounts: [] })
})

test('a second sign-in ends the first, and signing out ends one that was approved before', async () => {
  issuer.answer('/xai/token', pending('authorization_pending'))
  const waiting = signInToGrok()
  // Waits for a first poll, so that the sign-in to be replaced is truly waiting for approval.
  await vi.waitFor(() => expect(issuer.asked('/xai/token').length).toBeGreaterThan(0))
  issuer.answer('/xai/token', issuer.tokenAnswer)
  expect(await Promise.all([waiting, signInToGrok()])).toMatchObject([{ outcome: 'canceled' }, { outcome: 'signed-in' }])
  const gate = Promise.withResolvers<void>()
  // Holds the third sign-in after its approval but before its account is saved.
  issuer.answer('/xai/user', async () => (await gate.promise, { body: { subscriptionTier: 'SuperGrok' } }))
  const late = signInToGrok()
  // One request came from the second sign-in and one from this. The first was canceled before it
  // had tokens to ask with.
  await vi.waitFor(() => expect(issuer.asked('/xai/user')).toHaveLength(2))
  // Signing out doesn't abort the running sign-in. It ends as canceled because it began before the
  // sign-out, so the store refuses its account.
  expect(await signOutOfGrok(first().id)).toEqual({ revoked: false })
  gate.resolve()
  expect(await late).toEqual({ outcome: 'canceled' })
  expect(grokAccountsStatus()).toEqual([])
})

test('an account without a plan has no models until xAI names one, and an empty answer changes nothing', async () => {
  // A tier of null is an answer: there is no plan. A missing tier says nothing, as the loop below
  // shows.
  issuer.answer('/xai/user', { body: { subscriptionTier: null } })
  expect(await signInToGrok()).toMatchObject({ outcome: 'signed-in', account: { state: 'no-subscription' } })
  expect(grokAccountProviderConfigs()).toEqual([])
  issuer.answer('/xai/user', { body: { subscriptionTier: 'SuperGrok' } })
  // Without the settings there is no familiar name, so the plan is spelled from the tier:
  // "SuperGrok" becomes "Super Grok".
  issuer.answer('/xai/settings', { status: 404 })
  await checkGrokSubscriptions()
  expect(grokAccountsStatus()).toMatchObject([{ plan: 'Super Grok', state: 'signed-in' }])
  for (const answer of [{ body: {} }, { body: [] }, { status: 500 }, { body: 'a page' }]) {
    issuer.answer('/xai/user', answer)
    await checkGrokSubscriptions({ accountId: first().id })
  }
  expect(grokAccountsStatus()).toMatchObject([{ plan: 'Super Grok', state: 'signed-in' }])
  const asked = issuer.asked('/xai/user').length
  // The loop asked moments ago, well within the 30 seconds that count as recent, so no request
  // goes out. The time is noted before each request, so failed ones count too.
  await checkGrokSubscriptions({ recent: true })
  expect(issuer.asked('/xai/user')).toHaveLength(asked)

  // The computer was asleep until after the token had expired.
  change({ expiresAt: 0 })
  const lapsed = first().accessToken
  // The check must finish the refresh before it reads the tokens it asks with; otherwise the last
  // request would carry the lapsed one.
  await checkGrokSubscriptions()
  expect(issuer.asked('/xai/user').at(-1)?.headers.authorization).not.toBe(`Bearer ${lapsed}`)
})

test('the account list shows a plan that was bought in the meantime', async () => {
  issuer.answer('/xai/user', { body: { subscriptionTier: null } })
  await signInToGrok()
  issuer.answer('/xai/user', { body: { subscriptionTier: 'SuperGrok' } })
  const states: string[] = []
  for await (const { accounts } of await call(grokAccount.live.status, undefined, { context: {} as ProcedureContext })) {
    states.push(accounts[0].state)
    // Leaves at the first status with a plan, so `states` holds just the steps up to it.
    if (states.at(-1) === 'signed-in') break
  }
  expect(states).toEqual(['no-subscription', 'signed-in'])
})

test('if the plan is read while a token is replaced, both are saved', async () => {
  await signInToGrok()
  // A minute is left: close enough to expiry for a refresh to be due, yet the token still works
  // for the subscription check.
  change({ expiresAt: Date.now() + 60_000 })
  const before = first().accessToken
  const gate = issuer.hold('refresh')
  // A token that is about to expire is replaced when it is used.
  grokAccountProviderConfigs()
  await gate.arrived.promise
  issuer.answer('/xai/user', { body: { subscriptionTier: 'Heavy' } })
  // Saves the new tier while the refresh is still held.
  await checkGrokSubscriptions()
  gate.open.resolve()
  await vi.waitFor(() => expect(first().accessToken).not.toBe(before))
  // The refresh reads the account again once its answer is there. Had it built on the copy from
  // before the request, the tier would be lost.
  expect(first().tier).toBe('Heavy')
  // The reverse case: saving the tier must not bring back the refresh token that was spent.
  expect(issuer.live.has(first().refreshToken ?? '')).toBe(true)
})

test('an account that was signed out elsewhere is shown as signed out after one refused request', async () => {
  await signInToGrok()
  // Ends the sessions at the issuer only. The stored access token hasn't expired, so nothing but a
  // forced renewal would notice.
  issuer.live.clear()
  await verifyGrokAccount(first().id)
  expect(grokAccountsStatus()).toMatchObject([{ state: 'signed-out' }])
  expect(signedOut).toEqual([{ providerConfigId: first().id, label: 'robin@example.com' }])
})

test('accounts without an email address are distinguished, and a token without an expiry lasts an hour', async () => {
  issuer.claims = { email: undefined, name: undefined }
  // Without `expires_in`, 3600 seconds are assumed.
  issuer.tokens = { expires_in: undefined }
  const before = Date.now()
  await signInToGrok()
  // Another subject makes the next sign-in a second account.
  issuer.person = { ...issuer.person, sub: 'person-2' }
  await signInToGrok()
  expect(grokAccountsStatus().map(({ label }) => label)).toEqual(['Grok account', 'Grok account (2)'])
  // Rounded to minutes, so the moments that the sign-in itself takes don't matter.
  expect(Math.round(((first().expiresAt ?? 0) - before) / 60_000)).toBe(60)
})

test('after failures, refreshes wait longer each time, and at least a second', () => {
  // The token expired long ago, so only the failures set the delay: it doubles from one second, 3
  // failures giving 8000 ms, and 40 failures reach the cap.
  const delays = [0, 1, 2, 3, 40].map((failures) => refreshDelayMs({ expiresAt: 0 }, failures))
  expect(delays).toEqual([1000, 2000, 4000, 8000, MAX_REFRESH_BACKOFF_MS])
})

test.each([
  ['SuperGrokHeavy', 'Super Grok Heavy'],
  ['super_grok', 'Super Grok'],
  ['PREMIUM', 'Premium'],
])('%s reads %s', (tier, name) => expect(spellTier(tier)).toBe(name))
