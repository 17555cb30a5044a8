/*
 * Checks the session store against sealed files on disk, by storing content or tokens and reading
 * them back through the store or by unsealing the file. Keys are opened anew before each test.
 * `server` is the current platform address; it is read through a function, so a test can switch
 * servers by assigning it. The later tests cover refused tokens and copying sessions to another
 * workspace.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { publisher } from '../../base/publisher.ts'
import { onSignedOut } from '../sign-in/signed-out.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { givePlatform } from '../platform.fixture.ts'
import { forgetRefusedToken } from './forget-refused-token.ts'
import { copiedSignIns, getToken, hasToken, readBearerTokensIn, setSessionToken } from './session-store.ts'

const DEFAULT = 'https://api.default.test'
let keys: ReturnType<typeof openKeysForTest>
let server: string
const keysDir = () => path.join(keys.machineDir, 'keys')
const file = () => path.join(keysDir(), 'session.enc')
const stored = () => JSON.parse(keys.protector.unseal(readFileSync(file(), 'utf8'))) as unknown
/**
 * Writes past the store, as if the file had been there before the start. The content is sealed
 * like a real one, so it can have any shape.
 */
function store(content: unknown) {
  mkdirSync(keysDir(), { recursive: true })
  writeFileSync(file(), keys.protector.seal(JSON.stringify(content)))
}

beforeEach(() => {
  keys = openKeysForTest()
  server = DEFAULT
  // Tokens are filed by origin, so the path must drop out for an old token to land under
  // `DEFAULT`.
  givePlatform({ apiBaseUrl: () => server, defaultApiBaseUrl: `${DEFAULT}/v1` })
})

test('data of earlier builds is imported once, and what no build reads any more is deleted from the file', () => {
  store({ apiBearerToken: 'old', openRouterKey: 'left behind' })
  expect(getToken()).toBe('old')
  // Reading was enough to rewrite the file: opening the store tidies it, because it held a field
  // that isn't known and a token in the old form.
  expect(stored()).toEqual({ apiBearerTokens: { [DEFAULT]: 'old' } })
  setSessionToken(DEFAULT, undefined)
  expect(stored()).toEqual({ apiBearerTokens: {} })
})

test('an invalid file is not overwritten before somebody signs in, and then kept', () => {
  // A list doesn't fit the record in the schema, so the state counts as empty but not as stale,
  // and tidying leaves the file alone.
  store({ apiBearerTokens: ['of another build'], unknown: 1 })
  const before = readFileSync(file(), 'utf8')
  expect(hasToken()).toBe(false)
  expect(readFileSync(file(), 'utf8')).toBe(before)
  setSessionToken(DEFAULT, 'new')
  expect(getToken()).toBe('new')
})

test('a keyring that opens after the start restores the session', () => {
  store({ apiBearerToken: 'old', apiBearerTokens: {} })
  keys.protector.isLocked = true
  // This call opens the store while the keyring is locked. The same store has to find the token
  // after unlocking.
  expect(getToken()).toBeUndefined()
  keys.protector.isLocked = false
  expect(getToken()).toBe('old')
})

test('each server has its own session', () => {
  setSessionToken(DEFAULT, 'one')
  // The path is ignored here too, so the token stored below for the bare origin is found.
  server = 'http://localhost:4700/api'
  expect(hasToken()).toBe(false)
  setSessionToken('http://localhost:4700', 'two')
  expect(getToken()).toBe('two')
  expect(readBearerTokensIn(keysDir())).toEqual({ [DEFAULT]: 'one', 'http://localhost:4700': 'two' })
  server = ''
  expect(hasToken()).toBe(false)
})

test('another workspace without a session, or with a damaged one, has no tokens, and nothing is written there', () => {
  const other = path.join(keys.machineDir, 'other')
  // The failed read is caught and gives no tokens, and the folder isn't created on the way.
  expect(readBearerTokensIn(other)).toEqual({})
  expect(existsSync(other)).toBe(false)
  mkdirSync(other)
  writeFileSync(path.join(other, 'session.enc'), 'damaged')
  expect(readBearerTokensIn(other)).toEqual({})
})

test('a refusal ends its own session and is reported, but a late one does not end a newer session', () => {
  const told = vi.fn<Parameters<typeof onSignedOut>[0]>()
  onSignedOut(told)
  const changed = vi.fn<() => void>()
  const stop = publisher.subscribe('session.apiBearerToken.updated', changed)
  setSessionToken(DEFAULT, 'newer')
  // Only the exact header of the current session ends it, so these two refusals return before
  // anything is changed.
  forgetRefusedToken('Bearer older')
  forgetRefusedToken(null)
  expect(getToken()).toBe('newer')
  expect(told).not.toHaveBeenCalled()
  forgetRefusedToken('Bearer newer')
  expect(getToken()).toBeUndefined()
  expect(told).toHaveBeenCalledWith('tesselwick', [{ providerConfigId: 'tesselwick' }])
  // Once for storing "newer" and once for forgetting it; the ignored refusals published nothing.
  expect(changed).toHaveBeenCalledTimes(2)
  stop()
})

test('a workspace created with copied sign-ins has the platform sessions, unless they cannot be read now', () => {
  const other = path.join(keys.machineDir, 'other')
  // Nothing has been stored yet, so the returned function does nothing.
  copiedSignIns()(other)
  expect(existsSync(other)).toBe(false)
  setSessionToken(DEFAULT, 'shared')
  copiedSignIns()(other)
  expect(readBearerTokensIn(other)).toEqual({ [DEFAULT]: 'shared' })
  keys.protector.isLocked = true
  // The function itself is passed because the outer call throws, before any target folder is
  // named.
  expect(copiedSignIns).toThrow('The keyring is locked.')
})
