/*
 * Tests the way from the opened page to the stored key, with a loopback server in place of
 * OpenRouter and no real browser. Opening a page only records its query in `opened`, and
 * `comeBack` plays the browser's return with the state of the latest recorded page, so a test
 * waits with `pageOpens` first. Keys given to `save` land in `saved`; the last test goes through
 * the procedure instead and reads the stored connections.
 */
import { createHash } from 'node:crypto'
import { call } from '@orpc/server'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { givePlatform, startLoopbackPlatform } from '../../platform/platform.fixture.ts'
import { setAuthServerPort } from '../../platform/sign-in/callbacks.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { storedConnections } from '../configurations/provider-configs-store.ts'
import { cancelOpenRouterConnection, connectOpenRouter, receiveOpenRouterCallback } from './openrouter-connect.ts'
import { openRouterConnection } from './procedures.ts'

let openRouter: Awaited<ReturnType<typeof startLoopbackPlatform>>
let opened: URLSearchParams[]
let saved: string[]
beforeEach(async () => {
  // Started anew for each test, since tests replace the answer of `/keys` and look at the requests
  // it got.
  openRouter = await startLoopbackPlatform({ '/keys': { body: { key: 'sk-or-1' } } })
  opened = []
  saved = []
  openKeysForTest()
  // `push` returns the new length, which is at least 1, so this records the query and also
  // resolves to true.
  givePlatform({ openExternal: async (address) => opened.push(new URL(address).searchParams) > 0 })
})
afterEach(() => openRouter.close())

const save = async (key: string) => void saved.push(key)
const connect = (given: { keyLabel?: string; save?: typeof save } = {}) =>
  connectOpenRouter({ authorizeURL: `${openRouter.url}/auth`, callbackPort: 4711, exchangeURL: `${openRouter.url}/keys`, save, ...given })
const pageOpens = (number: number) => vi.waitFor(() => expect(opened).toHaveLength(number))
const comeBack = (params: Record<string, string>) => receiveOpenRouterCallback({ state: opened.at(-1)?.get('state') ?? '', ...params })

test('the key is saved before the browser confirms it, and only the window that asked can request it', async () => {
  const first = connect()
  await pageOpens(1)
  // Starting a second connection cancels the first, so `first` settles although its browser page
  // never came back.
  const second = connect({ keyLabel: 'desk' })
  await pageOpens(2)
  expect(await first).toBe('canceled')
  expect(opened.map((query) => query.get('key_label'))).toEqual(['Tesselwick', 'Tesselwick (desk)'])
  expect(opened[1].get('callback_url')).toBe('http://127.0.0.1:4711/auth/openrouter/callback')
  // The first page's state no longer belongs to a waiting connection, so its return is ignored and
  // `second` goes on waiting.
  expect(receiveOpenRouterCallback({ code: 'c', state: opened[0].get('state') ?? '' })).toBeUndefined()
  expect(await comeBack({ code: 'c' })).toEqual({ kind: 'connected', service: { name: 'OpenRouter' } })
  expect(await second).toBe('connected')
  expect(saved).toEqual(['sk-or-1'])
  const { code, code_verifier } = JSON.parse(openRouter.asked('/keys')[0].body) as Record<string, string>
  // The page was given only the hash of the verifier, and the exchange sends the verifier itself.
  // Hashing it again must therefore give the challenge of the second page.
  expect({ code, challenge: createHash('sha256').update(code_verifier).digest('base64url') }).toEqual({
    code: 'c',
    challenge: opened[1].get('code_challenge'),
  })
  // The connection has settled, so the same return a second time finds nothing waiting.
  expect(comeBack({ code: 'c' })).toBeUndefined()
})

test('without a key the browser says so, and nothing is saved', async () => {
  const declined = connect()
  await pageOpens(1)
  expect(await comeBack({})).toMatchObject({ kind: 'declined' })
  expect(await declined).toBe('declined')
  expect(openRouter.asked('/keys')).toEqual([])

  // Here the key is created but can't be stored. The rejection is turned into text at once, so
  // that it is already handled when it happens, before `failed` is awaited.
  const failed = connect({ save: () => Promise.reject(new Error('No room')) }).catch(String)
  await pageOpens(2)
  expect(await comeBack({ code: 'c' })).toMatchObject({ kind: 'failed' })
  expect(await failed).toBe('Error: No room')

  openRouter.answer('/keys', { status: 400 })
  const refused = connect().catch(String)
  await pageOpens(3)
  await comeBack({ code: 'c' })
  expect(await refused).toBe("Error: OpenRouter didn't create a key (400)")

  const left = connect()
  await pageOpens(4)
  cancelOpenRouterConnection()
  expect(await left).toBe('canceled')
  expect(saved).toEqual([])
})

test('a connection canceled while its key is created, or while the keyring asks, saves nothing and opens nothing', async () => {
  const asked = Promise.withResolvers<void>()
  // Reports that the exchange has arrived, but answers only in a later turn of the event loop, so
  // that the cancellation below comes before the key.
  openRouter.answer('/keys', async () => {
    asked.resolve()
    await new Promise((resolve) => setImmediate(resolve))
    return { body: { key: 'sk-or-1' } }
  })
  const making = connect()
  await pageOpens(1)
  // Not awaited, because it settles only when the connection does, and the test must cancel in
  // between.
  void comeBack({ code: 'c' })
  await asked.promise
  cancelOpenRouterConnection()
  expect(await making).toBe('canceled')

  const keyring = Promise.withResolvers<void>()
  openKeysForTest().protector.answered = () => keyring.promise
  const asking = connect()
  cancelOpenRouterConnection()
  keyring.resolve()
  expect(await asking).toBe('canceled')
  // The one page is that of `making`. `asking` was aborted while it waited for the keyring, and
  // the check after that wait stops it before it opens a page.
  expect([saved, opened.length]).toEqual([[], 1])
})

test('a window’s connection is saved with its name, and refused before the browser opens if the name is taken or nothing can be saved', async () => {
  const { protector } = openKeysForTest()
  // Until the end of the file, because the new connection's models are read in the background.
  vi.stubGlobal('fetch', async () => Response.json({ key: 'sk-or-2' }))
  setAuthServerPort(4711)
  const ask = () => call(openRouterConnection.connect, { displayName: 'Desk' }, { context: {} as ProcedureContext })
  protector.isLocked = true
  await expect(ask()).rejects.toThrow('The keyring is locked.')
  protector.isLocked = false
  const asked = ask()
  await pageOpens(1)
  await comeBack({ code: 'c' })
  const { id, outcome } = await asked
  expect(outcome).toBe('connected')
  expect(storedConnections()).toMatchObject([{ apiKey: 'sk-or-2', displayName: 'Desk', id, type: 'openrouter' }])
  await expect(ask()).rejects.toThrow('A provider named "Desk" already exists.')
  // The port is checked before the name, so this attempt gets the message about the browser
  // although "Desk" is still taken.
  setAuthServerPort(null)
  await expect(ask()).rejects.toThrow('Your browser couldn’t come back')
  // Three attempts were refused, for the locked keyring, the taken name and the missing port, and
  // none of them opened a page.
  expect(opened).toHaveLength(1)
})
