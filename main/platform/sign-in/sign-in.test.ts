/*
 * Drives the browser sign-in from start to end against a platform on the loopback interface and a
 * running callback server, with fetch standing in for the browser. signInSocial hands an address
 * to openExternal, which by default visits it and follows the redirects back to the callback
 * server, and the parameters that arrive there reach receiveDesktopSignIn. The server is started
 * once for all tests, while the platform, the keys and the recorded pages and errors are renewed
 * before each one. Tests change the course of a sign-in by replacing openExternal, an answer of
 * the platform or the behaviour of the key protector.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { exceptionRecorder } from '../../base/capture-exception.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { start, stop } from '../callback-server/callback-server.ts'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from '../platform.fixture.ts'
import { getSessionStore, getToken, setSessionToken } from '../session/session-store.ts'
import { AUTH_CALLBACK_PATHS, authCallbacks, getAuthServerPort } from './callbacks.ts'
import { cancelSignIn, receiveDesktopSignIn, signInSocial, signOut } from './desktop-sign-in.ts'
import { websitePageUrl } from './web-link.ts'

type Page = { status: number; text: string }
/** The pages that the person's browser shows, in the order in which they were opened. */
let pages: Promise<Page>[]
let platform: LoopbackPlatform
let keys: ReturnType<typeof openKeysForTest>
let otherKeysDirs: string[]
const comeForward = vi.fn<() => void>()
let openExternal: (address: string) => Promise<boolean>
const captured: string[] = []

/**
 * Follows redirects, so the text is that of the page on which the browser finally lands.
 */
const visit = async (address: string, headers: Record<string, string> = {}): Promise<Page> => {
  const answer = await fetch(address, { headers })
  return { status: answer.status, text: await answer.text() }
}
/** The address to which the browser returns once the person has signed in. */
const wayBack = async (address: string) => (await fetch(address, { redirect: 'manual' })).headers.get('location') ?? ''

beforeAll(async () => {
  const record = (error: unknown) => {
    const causes = []
    // Joins an error with its causes, outermost first, so that a test also sees what was wrapped.
    // "Login failed" caused by "No space left" becomes "Login failed: No space left".
    for (let at: unknown = error; at instanceof Error; at = at.cause) causes.push(at.message)
    captured.push(causes.join(': '))
  }
  exceptionRecorder.from(record).give()
  // The sign-in module only exports its receiver. Whoever starts the app, here the test, has to
  // connect it to the callback.
  authCallbacks.tesselwick.from(receiveDesktopSignIn).give()
  // signInSocial throws while the server's port is null, so this has to come before the first
  // test.
  await start({ basePort: 27_380 })
})
afterAll(() => stop())
beforeEach(async () => {
  captured.length = 0
  pages = []
  otherKeysDirs = []
  platform = await startLoopbackPlatform()
  keys = openKeysForTest()
  comeForward.mockClear()
  openExternal = async (address) => {
    // The visit must not be awaited here. The page arrives only once the sign-in has ended, and
    // the sign-in goes on only once the browser has been opened, so each would wait for the other.
    pages.push(visit(address))
    return true
  }
  givePlatform({
    apiBaseUrl: () => platform.url,
    websiteBaseUrl: () => 'https://site.test',
    // Looks the variable up at each call, so a test can still replace openExternal after this
    // setup has run.
    openExternal: (address) => openExternal(address),
    otherKeysDirs: () => otherKeysDirs,
    comeForward,
  })
})
afterEach(async () => {
  // The waiting sign-in lives in the module and would otherwise outlast its test.
  cancelSignIn()
  await platform.close()
})

test('a person signs in through their browser, which confirms it, and signs out again', async () => {
  expect(await signInSocial()).toBe('signed-in')
  const [page] = await Promise.all(pages)
  expect(page.status).toBe(200)
  expect(page.text).toContain('You&#39;re signed in')
  expect(page.text).toContain(platform.person.email)
  const token = getToken()
  expect(platform.sessions).toContain(token)
  // There is no session yet at the time of the exchange, so the request goes out with the
  // anonymous headers.
  expect(platform.asked('/auth-desktop/exchange')[0].headers.authorization).toBeUndefined()

  expect(await websitePageUrl('/account?port=1')).toBe(`${platform.url}/web-link/once/account?port=1`)
  await signOut()
  expect(getToken()).toBeUndefined()
  expect(platform.sessions.size).toBe(0)
  // Without a token, the website's address is built locally. The number of requests must therefore
  // stay the same.
  const before = platform.requests.length
  expect(await websitePageUrl('/account')).toBe('https://site.test/account')
  expect(platform.requests.length).toBe(before)
  // revokeSession reports a failure instead of throwing it, so a sign-out that went wrong would
  // show up only here.
  expect(captured).toEqual([])
})

test.each([
  { error: 'access_denied', outcome: 'declined', words: 'There was a problem signing in' },
  { error: 'unable_to_create_user', outcome: 'sign-up-refused', words: 'open to new accounts yet' },
])('a browser that returns with $error says why nobody is signed in', async ({ error, outcome, words }) => {
  // Sends the browser back with the state it came with. Without it, the return would match no
  // waiting sign-in, and signInSocial would go on waiting.
  platform.answer('/auth-desktop/start', ({ query }) => ({
    status: 302,
    headers: {
      location: `http://127.0.0.1:${query.get('port')}${AUTH_CALLBACK_PATHS.tesselwick}?error=${error}&state=${query.get('state')}`,
    },
  }))
  expect(await signInSocial()).toBe(outcome)
  expect((await pages[0]).text).toContain(words)
  // Both errors end the run before the exchange, as outcomes rather than exceptions.
  expect(platform.asked('/auth-desktop/exchange')).toEqual([])
  expect(getToken()).toBeUndefined()
})

test('if the platform refuses the exchange, no session is stored, and the page shows the log’s reference', async () => {
  // The body carries a token on purpose: the status decides, and the body of a failed answer isn't
  // used.
  platform.answer('/auth-desktop/exchange', { status: 500, body: { token: 'never' } })
  await expect(signInSocial()).rejects.toMatchObject({ message: 'Login failed', cause: { message: 'Sign-in exchange failed with 500' } })
  const page = await pages[0]
  expect(page.text).toMatch(/Reference [\da-f]{8}/)
  expect(getToken()).toBeUndefined()
  expect(captured).toEqual(['A sign-in failed: Login failed: Sign-in exchange failed with 500'])
})

// The empty email passes the schema, so in the second case it is the line break in the token that
// has to be refused.
test.each<{ name: string; body: unknown }>([
  { name: 'is no JSON', body: 'secret-session' },
  { name: 'fits into no header', body: { token: 'secret\nsession', user: { email: '' } } },
])('a session that $name is neither stored nor quoted', async ({ body }) => {
  platform.answer('/auth-desktop/exchange', { body })
  await expect(signInSocial()).rejects.toThrow('Login failed')
  await pages[0]
  expect(getToken()).toBeUndefined()
  // Exactly one report, with all its causes. Parsers like to quote their input in their messages,
  // which would put the session into the log.
  expect(captured).toEqual([expect.not.stringContaining('secret')])
})

test('a session that cannot be saved ends on the platform as well', async () => {
  // Sealing fails only after the exchange, when the platform has already created the session.
  const full = vi.spyOn(keys.protector, 'seal').mockImplementation(() => {
    throw new Error('No space left')
  })
  await expect(signInSocial()).rejects.toThrow('Login failed')
  full.mockRestore()
  expect(getToken()).toBeUndefined()
  // The revocation is started without being awaited, so it may still be under way when
  // signInSocial rejects.
  await vi.waitFor(() => expect(platform.sessions.size).toBe(0))
})

test('only the newest sign-in succeeds, once, and only with its own state', async () => {
  // Collects the addresses of return without visiting them, so that the test decides when each
  // browser comes back.
  const backs: string[] = []
  openExternal = async (address) => {
    backs.push(await wayBack(address))
    return true
  }
  const window = new AbortController()
  const first = signInSocial(window.signal)
  // The first sign-in must have reached the browser before the second starts. Otherwise it would
  // stop at its check of the current attempt, and the first address here would belong to the
  // second.
  await vi.waitFor(() => expect(backs).toHaveLength(1))
  // Makes itself the current attempt before its first await, so the abort that follows finds
  // another attempt there and cancels nothing.
  const second = signInSocial()
  // The window of the first sign-in closes. This doesn't affect the second one.
  window.abort()
  expect(await first).toBe('canceled')
  await vi.waitFor(() => expect(backs).toHaveLength(2))

  expect((await visit(backs[0])).text).toContain('This sign-in link expired')
  // 32 random bytes make 43 characters of base64url, so this guess has the right length and
  // differs only in content.
  const guessed = new URL(backs[1])
  guessed.searchParams.set('state', 'A'.repeat(43))
  // A refused return doesn't use up the sign-in, which still accepts the right state below.
  expect((await visit(guessed.href)).text).toContain('This sign-in link expired')
  // Another page loads the address as a picture, or requests it from a script.
  expect((await visit(backs[1], { 'sec-fetch-dest': 'image' })).status).toBe(403)
  expect((await visit(backs[1], { origin: 'https://evil.test' })).status).toBe(403)
  expect(getToken()).toBeUndefined()

  // Either request may arrive first, so the test only counts how many pages show the email. The
  // first to be received marks the sign-in as delivered, and the other is turned away.
  const [landed, repeated] = await Promise.all([visit(backs[1]), visit(backs[1])])
  expect([landed.text, repeated.text].filter((text) => text.includes(platform.person.email))).toHaveLength(1)
  expect(await second).toBe('signed-in')
  expect((await visit(backs[1])).text).toContain('This sign-in link expired')
  expect(platform.asked('/auth-desktop/exchange')).toHaveLength(1)
})

test.each([
  { name: 'given up', end: async () => cancelSignIn() },
  { name: 'followed by a sign-out', end: signOut },
])('a sign-in that is $name while the platform answers is not stored, and its session ends', async ({ end }) => {
  const { promise: held, resolve: release } = Promise.withResolvers<void>()
  // Holds the answer back, and creates the session only after the sign-in has been ended.
  platform.answer('/auth-desktop/exchange', async () => {
    await held
    platform.sessions.add('late')
    return { body: { token: 'late', user: { email: 'robin@example.com' } } }
  })
  const signingIn = signInSocial()
  // By now the browser's parameters have been delivered, so canceling can't replace them with null
  // any more. Only the comparison with the current attempt after the exchange can still stop this
  // session from being stored.
  await vi.waitFor(() => expect(platform.asked('/auth-desktop/exchange')).toHaveLength(1))
  await end()
  release()
  expect(await signingIn).toBe('canceled')
  expect(getToken()).toBeUndefined()
  await vi.waitFor(() => expect(platform.sessions.size).toBe(0))
})

test('the browser is not opened if the session could not be stored, and if it does not open, the sign-in ends', async () => {
  keys.protector.isLocked = true
  await expect(signInSocial()).rejects.toThrow('Keys can’t be saved on this computer right now. The keyring is locked.')
  // The keys are checked before the browser is opened, so the platform hears nothing.
  expect(platform.requests).toEqual([])
  keys.protector.isLocked = false
  openExternal = () => Promise.reject(new Error('No app on this computer opens this.'))
  // Opening the browser lies outside the part that wraps errors in "Login failed", so its own
  // message gets through.
  await expect(signInSocial()).rejects.toThrow('Your browser couldn’t be opened. No app on this computer opens this.')
})

test('a session that another workspace still uses is only deleted here', async () => {
  platform.sessions.add('shared')
  setSessionToken(new URL(platform.url).origin, 'shared')
  const keysDir = path.join(keys.machineDir, 'other')
  mkdirSync(keysDir)
  const hold = (origin: string) =>
    writeFileSync(path.join(keysDir, 'session.enc'), keys.protector.seal(JSON.stringify({ apiBearerTokens: { [origin]: 'shared' } })))
  // The second folder doesn't exist. It has to count as holding no session, not make the sign-out
  // fail.
  otherKeysDirs = [keysDir, '/nowhere']
  hold(new URL(platform.url).origin)
  await signOut()
  expect(getSessionStore().get('apiBearerTokens')).toEqual({})
  expect(platform.sessions).toContain('shared')

  // The token was deleted above, and without one signOut would return before it asks the server
  // for anything.
  setSessionToken(new URL(platform.url).origin, 'shared')
  // The same token under another origin doesn't count as the same session, so this time it is
  // ended on the server.
  hold('https://elsewhere.test')
  await signOut()
  expect(platform.sessions.size).toBe(0)
})

test('the callback server only answers to its own name, keeps addresses secret, and opens the app at a click', async () => {
  const at = `http://127.0.0.1:${getAuthServerPort()}`
  const answer = await fetch(`${at}/auth/callback?state=x`)
  // The address no longer contains what the browser brought back.
  expect(new URL(answer.url).search).toMatch(/^\?page=[\da-f]{32}$/)
  expect(answer.headers.get('referrer-policy')).toBe('no-referrer')
  expect(answer.headers.get('cache-control')).toBe('no-store')
  expect((await fetch(`${at}/auth/landing.css`)).headers.get('content-type')).toContain('text/css')
  expect((await fetch(`${at}/auth/callback`, { method: 'HEAD' })).status).toBe(403)

  // With node:http the test can name a foreign host while still connecting to this server.
  const http = await import('node:http')
  const asOther = await new Promise<number | undefined>((resolve) =>
    http.get(`${at}/auth/callback`, { headers: { host: `evil.test:${getAuthServerPort()}` } }, (got) => resolve(got.resume().statusCode)),
  )
  expect(asOther).toBe(403)

  expect((await visit(`${at}/auth/open`, { 'sec-fetch-mode': 'navigate', 'sec-fetch-dest': 'document' })).status).toBe(403)
  expect(comeForward).not.toHaveBeenCalled()
  // Browsers add sec-fetch-user only when a person's action caused the navigation, which is what
  // separates this request from the refused one above.
  const clicked = { 'sec-fetch-mode': 'navigate', 'sec-fetch-dest': 'document', 'sec-fetch-user': '?1' }
  expect((await visit(`${at}/auth/open`, clicked)).text).toContain('You can close this tab.')
  expect(comeForward).toHaveBeenCalledOnce()
})
