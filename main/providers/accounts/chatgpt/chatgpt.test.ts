/*
 * Runs the ChatGPT account code against an issuer started locally for each test: signing in,
 * refreshing tokens, checking an account, signing out and validating ID tokens. A test steers the
 * issuer through fields such as `browse`, `claims`, `tokens` and `scopes`, or fixes an answer for
 * one path. It then compares the outcome with what the issuer was asked and which refresh tokens
 * are still in `issuer.live`. The issuer, key store and log are module variables that `beforeEach`
 * sets anew, so tests must run one after another. The ID token table at the end has an issuer of
 * its own.
 */
import { generateKeyPairSync } from 'node:crypto'
import { cpSync } from 'node:fs'
import { inspect } from 'node:util'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { addLogTransport } from '../../../base/logger.ts'
import { publisher } from '../../../base/publisher.ts'
import { onSignedOut, type SignedOutAccount } from '../../../platform/sign-in/signed-out.ts'
import { givePlatform } from '../../../platform/platform.fixture.ts'
import { openKeysForTest } from '../../../base/keys/key-protector.fixture.ts'
import { signedToken, startIssuer } from '../issuer.fixture.ts'
import {
  chatGPTAccountProviderConfigs,
  chatGPTAccountsStatus,
  chatGPTRegistrations,
  refreshExpiredTokens,
  verifyAccount,
} from './accounts.ts'
import { BROWSER_TIMEOUT_MS } from '../../../platform/sign-in/browser-way.ts'
import { validateIdToken } from './id-token.ts'
import { cancelChatGPTSignIn, receiveChatGPTCallback, signInWithChatGPT, signOutOfChatGPT } from './sign-in.ts'

let issuer: Awaited<ReturnType<typeof startIssuer>>
let keys: ReturnType<typeof openKeysForTest>
let log: string
let stopLog: () => void
/**
 * Holds the list from the latest report, which replaces the one before. An empty array therefore
 * means that no ChatGPT account is reported as signed out.
 */
let signedOut: readonly SignedOutAccount[]

beforeEach(async () => {
  issuer = await startIssuer()
  keys = openKeysForTest()
  log = ''
  stopLog = addLogTransport({
    name: 'test',
    level: 'debug',
    // `showHidden` and the depth of 9 also bring out nested and non-enumerable properties, so a
    // token deep inside a logged object still ends up in the text that `afterEach` searches.
    write: ({ data }) => void (log += inspect(data, { depth: 9, showHidden: true })),
  })
  onSignedOut((type, accounts) => type === 'chatgpt-account' && (signedOut = accounts))
})
// The log is searched last, so a test whose own expectations held still fails if "secret" was
// written. Real timers come back before the issuer closes, because closing shouldn't depend on a
// clock that a test has stopped.
afterEach(async () => {
  stopLog()
  vi.useRealTimers()
  await issuer.close()
  if (log.includes('secret')) throw new Error(`A token was logged: ${log}`)
})

const signIn = (accountId?: string) => signInWithChatGPT({ accountId, callbackPort: 4711 })
const first = () => chatGPTRegistrations.all()[0]
/**
 * Saves through the same registrations as the app, so the consequences follow too: removing both
 * tokens, for example, makes the account appear in `signedOut`. The account is read just before
 * the save because it also serves as `spent`.
 */
function change(changes: object) {
  const account = first()
  chatGPTRegistrations.saveUnlessReplaced({ next: { ...account, ...changes }, spent: account })
}

test('a sign-in identifies itself to the issuer, and its account has models at once', async () => {
  expect(await signIn()).toEqual({ outcome: 'signed-in', account: { id: first().id } })
  const [page] = issuer.opened
  // The pattern takes exactly 43 characters of the base64url alphabet, which is what 32 bytes need
  // without padding: 256 bits / 6, rounded up.
  expect(Object.fromEntries(page.searchParams)).toMatchObject({
    code_challenge_method: 'S256',
    nonce: expect.stringMatching(/^[\w-]{43}$/),
    redirect_uri: 'http://127.0.0.1:4711/auth/chatgpt/callback',
    state: expect.stringMatching(/^[\w-]{43}$/),
  })
  // The request for the setup must not reveal which account asks.
  expect(issuer.asked('/chatgpt/sign-in-setup')[0].headers.authorization).toBeUndefined()
  expect(chatGPTAccountsStatus()).toEqual([{ id: first().id, label: 'robin@example.com', plan: 'plus', state: 'signed-in' }])
  expect(chatGPTAccountProviderConfigs()).toMatchObject([{ apiKey: first().accessToken, displayName: 'ChatGPT', type: 'chatgpt-account' }])
})

test('a return without the right state, or after the end, is ignored, and reloading the page does not use its code twice', async () => {
  let again: unknown
  // Plays the browser by hand: `approve` yields the genuine parameters, which are then delivered
  // wrongly, twice at once, and once more after the end.
  issuer.browse = (page) => {
    const params = issuer.approve(page)
    // A wrong or absent state must not use up the waiting sign-in either: the genuine return below
    // still has to succeed.
    expect(receiveChatGPTCallback({ ...params, state: 'guessed' })).toBeUndefined()
    expect(receiveChatGPTCallback({ code: params.code })).toBeUndefined()
    // Both calls arrive before the sign-in has ended. The first gets the landing page and the
    // second gets undefined, as the expectation on `again` shows.
    again = Promise.all([receiveChatGPTCallback(params), receiveChatGPTCallback(params)])
    // Replays the same parameters when it is called at the end of the test, by which time no
    // sign-in is waiting.
    issuer.browse = () => expect(receiveChatGPTCallback(params)).toBeUndefined()
  }
  expect(await signIn()).toMatchObject({ outcome: 'signed-in' })
  const page = { kind: 'signed-in', email: 'robin@example.com', service: { name: 'ChatGPT' } }
  expect(await again).toEqual([page, undefined])
  // One token request for all these returns proves that the code was exchanged once.
  expect(issuer.asked('/token')).toHaveLength(1)
  issuer.browse(issuer.opened[0])
})

type Issuer = typeof issuer
// `given` prepares the issuer, the platform or the keyring before the sign-in starts. `ends` is
// the part of the result that must match.
test.each<{ name: string; given: (at: Issuer) => unknown; ends: object }>([
  { name: 'turned down', given: (at) => comingBack(at, { error: 'access_denied' }), ends: { outcome: 'declined' } },
  {
    name: 'refused',
    // Unlike `access_denied`, which means that the person said no, other error codes count as
    // failures and are quoted in the message.
    given: (at) => comingBack(at, { error: 'server_error' }),
    ends: { error: 'ChatGPT refused the sign-in (server_error).' },
  },
  { name: 'given up in the browser', given: (at) => (at.browse = () => cancelChatGPTSignIn()), ends: { outcome: 'canceled' } },
  {
    name: 'forgotten in the browser',
    given(at) {
      // Faked before the sign-in begins, so that its time limit is set on the fake clock. Only
      // these two functions are replaced, and the requests to the issuer keep running in real
      // time.
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
      at.browse = () => void vi.advanceTimersByTime(BROWSER_TIMEOUT_MS)
    },
    ends: { error: 'Sign-in timed out' },
  },
  {
    name: 'given up before the browser opened',
    // Cancels while the setup is being served, yet still answers with a valid one, so the cancel
    // alone can explain the outcome.
    given: (at) => at.answer('/chatgpt/sign-in-setup', () => (cancelChatGPTSignIn(), { body: at.setup })),
    ends: { outcome: 'canceled' },
  },
  {
    name: 'given up while its code is exchanged',
    given(at) {
      at.isLate = true
      // Cancels once the code has reached the issuer: the browser has already returned, but the
      // tokens haven't.
      void at.hold('code').arrived.promise.then(cancelChatGPTSignIn)
    },
    ends: { outcome: 'canceled' },
  },
  {
    name: 'of an unknown code',
    given: (at) => comingBack(at, { code: 'made up' }),
    ends: { error: 'ChatGPT token request failed (400, invalid_grant)' },
  },
  {
    name: 'for another nonce',
    // This fails only after tokens were issued, so the wait for `issuer.live` to empty also checks
    // that `signInSteps` revokes them.
    given: (at) => (at.claims = { nonce: 'other' }),
    ends: { error: 'The ID token does not match this sign-in' },
  },
  {
    name: 'without a platform',
    given: () => givePlatform({}),
    ends: { error: expect.stringContaining('has no address to ask') },
  },
  {
    name: 'with the platform down',
    given: (at) => at.answer('/chatgpt/sign-in-setup', { status: 500 }),
    ends: { error: expect.stringContaining('right now') },
  },
  {
    name: 'with a setup that leads astray',
    // One address that the schema turns down makes the whole setup unusable, and the person sees
    // the same message as when the platform is down.
    given: (at) => (at.setup.tokenUrl = 'http://other.test/token'),
    ends: { error: expect.stringContaining('right now') },
  },
  {
    name: 'with a locked keyring',
    given: () => (keys.protector.isLocked = true),
    ends: { error: expect.stringContaining('The keyring is locked.') },
  },
  {
    name: 'on a full disk',
    given: () =>
      vi.spyOn(keys.protector, 'seal').mockImplementationOnce(() => {
        // Carries the `code` that Node sets on a failed write. The person must get plain words
        // instead of this message.
        throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
      }),
    ends: { error: 'The disk is full, so your sign-in couldn’t be kept.' },
  },
  {
    name: 'with the clock a day ahead',
    // `exp` is computed before the clock is moved. The token has an hour left for the issuer, but
    // here it looks 23 hours old (24 − 1), so `validateIdToken` reports it as expired and
    // `identify` turns that into advice about the clock.
    given(at) {
      at.claims = { exp: Date.now() / 1000 + 3600 }
      vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ['Date'] })
    },
    ends: { error: 'This computer’s clock is about 24 hours ahead. Set it right and sign in again.' },
  },
  {
    name: 'without a browser',
    // The platform has an address but no means to open a browser, so the setup still arrives and
    // the failure comes from `openInBrowser`.
    given: (at) => givePlatform({ apiBaseUrl: () => at.url }),
    ends: { error: 'Your browser couldn’t be opened. Nothing on this computer opens addresses for the app.' },
  },
])('a sign-in $name ends once, with an explanation, and leaves nothing behind', async ({ ends, given }) => {
  given(issuer)
  // Rows with an `error` must end as failed. The others name their own outcome, which overrides
  // the default because `ends` is spread last.
  expect(await signIn()).toMatchObject({ outcome: 'error' in ends ? 'failed' : '', ...ends })
  // Unlocked before the accounts are read, because a locked keyring can make the list look empty
  // and hide an account that was left behind.
  keys.protector.isLocked = false
  expect(chatGPTAccountsStatus()).toEqual([])
  // Has to wait, because after a failure the tokens are revoked in the background and the sign-in
  // returns without waiting for that.
  await vi.waitFor(() => expect(issuer.live.size).toBe(0))
})

/** The browser comes back with these parameters and the right state. */
const comingBack = (at: Issuer, params: Record<string, string>) =>
  (at.browse = (page) => void receiveChatGPTCallback({ ...params, state: page.searchParams.get('state') ?? '' }))

test('tokens issued to a canceled sign-in are revoked', async () => {
  const gate = issuer.hold('code')
  const ended = signIn()
  await gate.arrived.promise
  cancelChatGPTSignIn()
  // The caller hears at once, although the token request is still held open. The issuer already
  // counts a session at this point.
  expect(await ended).toEqual({ outcome: 'canceled' })
  expect(issuer.live.size).toBe(1)
  // Now the tokens arrive at a sign-in that nobody waits for. `keep` sees that it was canceled,
  // stores nothing and revokes them.
  gate.open.resolve()
  await vi.waitFor(() => expect(issuer.live.size).toBe(0))
  expect(chatGPTAccountsStatus()).toEqual([])
})

test('a second sign-in ends the first, and a caller that leaves ends its own', async () => {
  const { browse } = issuer
  // A browser that never comes back leaves the first sign-in waiting.
  issuer.browse = () => {}
  const waiting = signIn()
  await vi.waitFor(() => expect(issuer.opened).toHaveLength(1))
  issuer.browse = browse
  expect(await Promise.all([waiting, signIn()])).toMatchObject([{ outcome: 'canceled' }, { outcome: 'signed-in' }])

  issuer.browse = () => {}
  const leaving = new AbortController()
  const left = signInWithChatGPT({ callbackPort: 1, signal: leaving.signal })
  // The third page: one for the replaced sign-in, one for its successor and one for this call.
  // Aborting earlier would test a sign-in that hadn't reached the browser.
  await vi.waitFor(() => expect(issuer.opened).toHaveLength(3))
  leaving.abort()
  expect(await left).toEqual({ outcome: 'canceled' })
})

test('an account whose plan was left unchecked has no models until its owner allows it on the same page', async () => {
  // The answer lacks the plan scope. The sign-in itself succeeds, but the account offers no
  // provider config.
  issuer.scopes = 'openid'
  const off = await signIn()
  expect(off).toEqual({ outcome: 'plan-off', account: { id: first().id } })
  expect(chatGPTAccountsStatus()).toMatchObject([{ state: 'plan-disabled' }])
  expect(chatGPTAccountProviderConfigs()).toEqual([])
  issuer.scopes = 'openid plan'
  // Naming the account is what adds `prompt=consent`. Without it, the issuer wouldn't show the
  // permission page a second time.
  expect(await signIn(first().id)).toEqual({ outcome: 'signed-in', account: { id: first().id } })
  expect(issuer.opened[1].searchParams.get('prompt')).toBe('consent')
  expect(chatGPTAccountProviderConfigs()).toHaveLength(1)
  // Removing the account ends both sessions.
  expect(issuer.live.size).toBe(2)
  // `keep` passes on the refresh token of the first sign-in when it stores the second, so signing
  // out can still end both sessions.
  expect(await signOutOfChatGPT(first().id)).toEqual({ revoked: true })
  expect(issuer.live.size).toBe(0)
})

test('two accounts are two connections, and signing in with another account affects neither', async () => {
  await signIn()
  const robin = first()
  // The email is the same but the subject isn't, and accounts are told apart by subject.
  issuer.person = { sub: 'person-2', email: 'robin@example.com', name: 'Robin at work' }
  // The sign-in is aimed at the first account, but the browser uses another one. That must add a
  // connection and leave the first untouched.
  await signIn(robin.id)
  expect(first()).toEqual(robin)
  expect(chatGPTAccountProviderConfigs().map(({ displayName }) => displayName)).toEqual(['robin@example.com', 'robin@example.com (2)'])
  await signOutOfChatGPT(robin.id)
  // The email serves as the name only while several accounts need telling apart. A single one is
  // called "ChatGPT" again.
  expect(chatGPTAccountProviderConfigs().map(({ displayName }) => displayName)).toEqual(['ChatGPT'])
})

test('a token is replaced exactly when it expires, once for all callers', async () => {
  await signIn()
  const { accessToken, refreshToken } = first()
  const now = Date.now()
  vi.useFakeTimers({ now, toFake: ['Date'] })
  // One millisecond is left on a clock that stands still, so the token is still valid and the only
  // token request is the one from the sign-in.
  change({ expiresAt: now + 1 })
  await refreshExpiredTokens()
  expect(issuer.asked('/token')).toHaveLength(1)
  vi.setSystemTime(now + 1)
  // An answer without a refresh token and scopes must leave the stored ones in place, as the last
  // expectations check.
  issuer.tokens = { refresh_token: undefined, scope: undefined }
  // The clock now equals `expiresAt`, which counts as expired. The three calls, one of them for an
  // unknown connection, cause one request between them.
  await Promise.all([refreshExpiredTokens(), refreshExpiredTokens(first().id), refreshExpiredTokens('another connection')])
  expect(issuer.asked('/token')).toHaveLength(2)
  expect(issuer.asked('/token')[1].body).toContain(`resource=${encodeURIComponent(issuer.setup.resource)}`)
  expect(first()).toMatchObject({ expiresAt: now + 1 + 3600_000, refreshToken, scopes: ['openid', 'plan'] })
  expect(first().accessToken).not.toBe(accessToken)
})

// `asked` includes the token request of the sign-in itself, so 2 means one refresh and 1 means
// none.
test.each([
  { name: 'a passing failure keeps the account', answer: { status: 500 }, state: 'signed-in', asked: 2 },
  { name: 'a refusal of another kind keeps it', answer: { status: 400, body: { error: 'invalid_client' } }, state: 'signed-in', asked: 2 },
  {
    name: 'a spent token ends its session',
    answer: { status: 401, body: { error: { code: 'refresh_token_expired' } } },
    state: 'signed-out',
    asked: 2,
  },
  {
    name: 'none is asked before its time',
    answer: {},
    changes: { earliestRefreshAt: Date.now() + 3600_000 },
    state: 'signed-in',
    asked: 1,
  },
])('refreshing: $name', async ({ answer, asked, changes, state }) => {
  await signIn()
  issuer.answer('/token', answer)
  // A token that expired long ago makes a refresh due. In the last row `earliestRefreshAt` is an
  // hour away and holds it back regardless.
  change({ expiresAt: 0, ...changes })
  await refreshExpiredTokens()
  // A request that has just failed isn't repeated at once.
  chatGPTAccountProviderConfigs()
  expect(issuer.asked('/token')).toHaveLength(asked)
  expect(chatGPTAccountsStatus()).toMatchObject([{ state }])
  expect(signedOut).toEqual(state === 'signed-out' ? [{ providerConfigId: first().id, label: 'robin@example.com' }] : [])
})

test('an account that was signed out elsewhere is shown as signed out after one refused request, and works again after a sign-in', async () => {
  await signIn()
  const { id } = first()
  issuer.answer('/v1/models', { status: 401 })
  // Two simultaneous checks and a later one must share a single request: once refused, the account
  // isn't asked about again.
  await Promise.all([verifyAccount(id), verifyAccount(id)])
  await verifyAccount(id)
  expect(issuer.asked('/v1/models')).toHaveLength(1)
  expect(chatGPTAccountsStatus()).toMatchObject([{ id, state: 'signed-out' }])
  expect(signedOut).toMatchObject([{ providerConfigId: id }])
  expect(await signIn(id)).toMatchObject({ outcome: 'signed-in', account: { id } })
  expect(signedOut).toEqual([])
})

test('with a locked keyring, a lost sign-in is still reported as lost', async () => {
  await signIn()
  change({ accessToken: undefined, refreshToken: undefined })
  // Keeps the array itself, not a copy, so that the end of the test can tell whether a new list
  // was reported.
  const told = signedOut
  expect(told).toHaveLength(1)
  // The app restarts, and the keyring hasn't answered yet.
  const { machineDir, protector } = openKeysForTest()
  protector.isLocked = true
  cpSync(keys.machineDir, machineDir, { recursive: true })
  expect(chatGPTAccountsStatus()).toEqual([])
  // `toBe` demands the very same array. The accounts can't be read now, and reporting an empty
  // list would wrongly announce that nothing is lost.
  expect(signedOut).toBe(told)
})

test('a session that only seems expired because of the provider’s clock is renewed, not ended', async () => {
  await signIn()
  const lapsed = signedToken({ exp: Date.now() / 1000 - 60 })
  // Both stored times say that no refresh is due. Only the `exp` inside the token, a minute ago,
  // shows that it has lapsed.
  change({ accessToken: lapsed, earliestRefreshAt: Date.now() + 3600_000, expiresAt: Date.now() + 86_400_000 })
  issuer.answer('/v1/models', { status: 401 })
  await verifyAccount(first().id)
  expect(first().accessToken).not.toBe(lapsed)
  expect(chatGPTAccountsStatus()).toMatchObject([{ state: 'signed-in' }])
})

test('if the clock is a day behind, the next token is not a day late', async () => {
  // The issuer states this as a moment on its own clock. Taken literally on a clock that is a day
  // behind, it would lie 89,400 seconds ahead (86,400 + 3,000) instead of 3,000.
  issuer.tokens = { earliest_refresh_at: Date.now() / 1000 + 3000 }
  vi.useFakeTimers({ now: Date.now() - 86_400_000, toFake: ['Date'] })
  await signIn()
  expect((first().earliestRefreshAt ?? 0) - Date.now()).toBeLessThan(3600_000)
})

test('tokens that are already expired when they arrive are not replaced without a pause', async () => {
  // Stops the monotonic clock, so no time seems to pass between one refresh and the next attempt.
  vi.useFakeTimers({ toFake: ['performance'] })
  issuer.tokens = { expires_in: 60 }
  // Like a list of models, which is read again after each change.
  const stop = publisher.subscribe('provider-config.updated', () => setImmediate(chatGPTAccountProviderConfigs))
  await signIn()
  await vi.waitFor(() => expect(issuer.asked('/token').length).toBeGreaterThan(1))
  // Five round trips give a runaway loop time to send more token requests before they are counted.
  for (let count = 0; count < 5; count++) await fetch(issuer.url)
  stop()
  expect(issuer.asked('/token')).toHaveLength(2)
})

test('new tokens that do not fit on a full disk are used, replaced and revoked all the same', async () => {
  await signIn()
  // From here on nothing can be sealed, so new tokens exist only in memory.
  const full = vi.spyOn(keys.protector, 'seal').mockImplementation(() => {
    throw new Error('No space left')
  })
  // The second round replaces a token that itself never reached the disk. Each time, the new one
  // must be the only one left at the issuer.
  for (const _ of [1, 2]) {
    change({ expiresAt: 0 })
    await refreshExpiredTokens()
    expect([...issuer.live]).toEqual([first().refreshToken])
  }
  expect(await signOutOfChatGPT(first().id)).toEqual({ revoked: true })
  expect([chatGPTAccountsStatus(), issuer.live.size]).toEqual([[], 0])
  full.mockRestore()
})

test('signing out deletes the account even if its session cannot be ended, and says so', async () => {
  await signIn()
  issuer.answer('/revoke', { status: 503 })
  const { id } = first()
  // Both callers get the same honest answer, although the account is deleted by one sign-out.
  expect(await Promise.all([signOutOfChatGPT(id), signOutOfChatGPT(id)])).toEqual([{ revoked: false }, { revoked: false }])
  expect(chatGPTAccountsStatus()).toEqual([])
  await signIn()
  keys.protector.isLocked = true
  // If the deletion can't be stored, signing out fails and the account stays, as the count after
  // unlocking shows.
  await expect(signOutOfChatGPT(first().id)).rejects.toThrow('The keyring is locked.')
  keys.protector.isLocked = false
  expect(chatGPTAccountsStatus()).toHaveLength(1)
})

let idIssuer: Issuer
beforeAll(async () => {
  idIssuer = await startIssuer()
})
afterAll(() => idIssuer.close())
const inAnHour = Date.now() / 1000 + 3600
/**
 * Fits every check, so a row that changes one claim can be refused for that reason only. The list
 * in `aud` covers a token meant for several clients. Rows are built before `beforeAll` runs, so
 * they can't use `idIssuer`.
 */
const fits = { iss: 'https://issuer.test', aud: ['other', 'client-1'], exp: inAnHour, nonce: 'n', sub: 's' }
/**
 * Signs under the key ID that the issuer publishes, so the key is found and only the signature
 * check can refuse the token.
 */
const stranger = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey
test.each([
  ['two segments', 'a.b', 'Malformed ID token'],
  ['no signature', signedToken(fits, { alg: 'none' }), 'Unexpected ID token algorithm none'],
  ['an unknown key', signedToken(fits, { kid: 'other' }), 'No signing key matches the ID token'],
  ['a stranger’s signature', signedToken(fits, { key: stranger }), "The ID token's signature is invalid"],
  ['another issuer', signedToken({ ...fits, iss: 'https://other.test' }), 'The ID token came from an unexpected issuer'],
  ['another client', signedToken({ ...fits, aud: 'other' }), 'The ID token was issued to a different client'],
  ['an old token', signedToken({ ...fits, exp: 1 }), 'The ID token has expired'],
  ['another nonce', signedToken({ ...fits, nonce: 'm' }), 'The ID token does not match this sign-in'],
  ['all that fits', signedToken(fits), fits],
])('an ID token with %s', async (_, idToken, refusal) => {
  const validated = validateIdToken({ clientId: 'client-1', idToken, nonce: 'n', setup: idIssuer.setup })
  // Turns a refusal into its message, so one expectation serves both the errors and the claims of
  // the row that passes.
  expect(await validated.catch((error: Error) => error.message)).toEqual(refusal)
})
