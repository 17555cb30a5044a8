/*
 * Calls the platform's procedures through an oRPC client and handler joined by a `MessageChannel`,
 * so that input and results travel as messages. Behind them is a loopback platform that is started
 * anew for each test. `connect` points the services to that server and has to run before a
 * procedure is called.
 */
import { createORPCClient } from '@orpc/client'
import { RPCLink } from '@orpc/client/message-port'
import type { RouterClient } from '@orpc/server'
import { RPCHandler } from '@orpc/server/message-port'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { ProcedureContext } from '../base/procedures.ts'
import { openKeysForTest } from '../base/keys/key-protector.fixture.ts'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from './platform.fixture.ts'
import { notePlatformApiAnswered } from './reachability.ts'
import { platformRoom } from './room.ts'
import { setSessionToken } from './session/session-store.ts'
import { setAuthServerPort } from './sign-in/callbacks.ts'
import { receiveDesktopSignIn } from './sign-in/desktop-sign-in.ts'

let platform: LoopbackPlatform
let keys: ReturnType<typeof openKeysForTest>
beforeEach(async () => {
  platform = await startLoopbackPlatform()
  keys = openKeysForTest()
})
afterEach(async () => {
  // Reachability and the port are kept in their modules and outlast a test, so both are put back
  // before the next one.
  notePlatformApiAnswered()
  setAuthServerPort(null)
  await platform.close()
})

/** The procedures as a window calls them. */
function connect() {
  const { procedures } = platformRoom
  givePlatform({ apiBaseUrl: () => platform.url })
  const { port1, port2 } = new MessageChannel()
  new RPCHandler(procedures).upgrade(port1, { context: {} as ProcedureContext })
  port1.start()
  port2.start()
  // Closing one port ends the channel for both.
  onTestFinished(() => port1.close())
  return createORPCClient<RouterClient<typeof procedures>>(new RPCLink({ port: port2 }))
}

test('a window knows who is signed in, but not their token', async () => {
  const { auth, user } = connect()
  const [tokens, people] = await Promise.all([auth.live.hasToken(), user.live.me()])
  // Waits for both streams, so a change that only one of them reports would leave the test
  // hanging.
  const next = async () => [(await tokens.next()).value, (await people.next()).value]
  expect(await next()).toEqual([false, null])
  // The platform has to know the session before the token is set, because `/users/me` answers 401
  // to an unknown one.
  platform.sessions.add('mine')
  setSessionToken(platform.url, 'mine')
  expect(await next()).toEqual([true, platform.person])
  await auth.signOut()
  expect(await next()).toEqual([false, null])
  // Signing out also ended the session on the platform, not just the saved token.
  expect(platform.sessions.size).toBe(0)
  await Promise.all([tokens.return?.(), people.return?.()])
})

test('a session that the platform no longer knows counts as signed out, and an unreachable account is shown as that', async () => {
  const { auth, user } = connect()
  setSessionToken(platform.url, 'unknown')
  // The account is read first, because its 401 is what removes the token that `hasToken` then no
  // longer finds.
  expect((await (await user.live.me()).next()).value).toBeNull()
  expect((await (await auth.live.hasToken()).next()).value).toBe(false)
  platform.sessions.add('mine')
  setSessionToken(platform.url, 'mine')
  // Unlike a 401, a 503 doesn't say that the session is over, so the call throws instead of giving
  // null.
  platform.answer('/users/me', { status: 503 })
  await expect((await user.live.me()).next()).rejects.toThrow('Your account can’t be loaded right now.')
})

test('a window is told why nobody can sign in', async () => {
  const { auth } = connect()
  setSessionToken(platform.url, 'mine')
  // No port is set yet, so the error meant for the log arrives in the words of `FOR_PERSON`.
  await expect(auth.signInSocial()).rejects.toThrow('Your browser couldn’t come back')
  setAuthServerPort(1)
  keys.protector.isLocked = true
  await expect(auth.signInSocial()).rejects.toThrow('The keyring is locked.')
  await expect(auth.signOut()).rejects.toThrow('Saved keys can’t be changed right now. The keyring is locked.')
  keys.protector.isLocked = false
  // Plays the browser: it takes `state` from the address and comes back at once. The exchange that
  // follows fails, since nothing listens on port 1.
  givePlatform({
    apiBaseUrl: () => 'http://127.0.0.1:1',
    async openExternal(address) {
      const state = new URL(address).searchParams.get('state') ?? ''
      receiveDesktopSignIn({ state, token: 'once' })?.catch(() => {})
      return true
    },
  })
  await expect(auth.signInSocial()).rejects.toThrow('Check your connection and try again.')
})

test('a recording reaches the main process with its type', async () => {
  // Repeats the content type and the body, so one comparison shows that both arrived.
  platform.answer('/dictation', ({ body, headers }) => ({ body: { text: `${headers['content-type']} ${body}` } }))
  // Without a token, `transcribeDictation` returns "signed-out" and sends nothing.
  setSessionToken(platform.url, 'mine')
  const audio = new Blob(['sound'], { type: 'audio/webm' })
  expect(await connect().dictation.transcribe({ audio, surface: 'composer' })).toEqual({ ok: true, text: 'audio/webm sound' })
})
