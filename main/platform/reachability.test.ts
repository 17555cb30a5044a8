/*
 * Checks how the outcome of requests changes the reachability state, how often the platform is
 * then probed, and when a 401 removes the token. State and probe timer belong to the module, so
 * each test ends by noting an answer, which resets both.
 */
import { beforeEach, afterEach, expect, test, vi } from 'vitest'
import { logger } from '../base/logger.ts'
import { openKeysForTest } from '../base/keys/key-protector.fixture.ts'
import { RPC_LINK } from './platform-fetch.ts'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from './platform.fixture.ts'
import { isPlatformApiUnreachable, notePlatformApiAnswered, notePlatformApiFailed, startPlatformApiReachability } from './reachability.ts'
import type { PlatformServices } from './services.ts'
import { getToken, setSessionToken } from './session/session-store.ts'

let platform: LoopbackPlatform
beforeEach(async () => {
  platform = await startLoopbackPlatform()
  givePlatform({ apiBaseUrl: () => platform.url })
})
afterEach(async () => {
  // Comes before the real timers return, so that a waiting probe is cleared by the same kind of
  // timers that set it.
  notePlatformApiAnswered()
  vi.restoreAllMocks()
  vi.useRealTimers()
  await platform.close()
})

test('a platform that no request reaches is reported as unreachable, once, until anything is answered', async () => {
  const changes: string[] = []
  startPlatformApiReachability({ onChange: (now) => changes.push(now) })
  const warn = vi.spyOn(logger, 'warn')
  const gone = 'http://127.0.0.1:1'
  await expect(RPC_LINK.fetch(gone)).rejects.toThrow('fetch failed')
  // The second failure doesn't change the state, so it causes neither a warning nor a call of
  // `onChange`.
  await expect(RPC_LINK.fetch(gone)).rejects.toThrow('fetch failed')
  expect(isPlatformApiUnreachable()).toBe(true)
  expect(warn).toHaveBeenCalledTimes(1)
  // A 500 is still an answer and makes the platform reachable again.
  platform.answer('/busy', { status: 500 })
  await RPC_LINK.fetch(`${platform.url}/busy`)
  expect(changes).toEqual(['unreachable', 'reachable'])
  // A canceled request says nothing about the connection.
  await expect(RPC_LINK.fetch(platform.url, { signal: AbortSignal.abort() })).rejects.toThrow('aborted')
  expect(isPlatformApiUnreachable()).toBe(false)
})

test('it is contacted again less and less often while it does not answer, and not at all once it does', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const sent = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('fetch failed'))
  // The second round shows that the pauses start again at 2 seconds after an answer.
  for (let time = 0; time < 2; time++) {
    sent.mockClear()
    notePlatformApiFailed(new TypeError('fetch failed'))
    await vi.advanceTimersByTimeAsync(2000)
    expect(sent).toHaveBeenCalledTimes(1)
    // One failed probe doubles the pause from 2000 to 4000 ms: after 3999 ms nothing more is sent,
    // and 1 ms later the second probe is.
    await vi.advanceTimersByTimeAsync(3999)
    expect(sent).toHaveBeenCalledTimes(1)
    await vi.advanceTimersByTimeAsync(1)
    expect(sent).toHaveBeenCalledTimes(2)
    // Answers the third probe, which is due 2000 * 2 ** 2 = 8000 ms after the second.
    sent.mockResolvedValueOnce(new Response())
    await vi.advanceTimersByTimeAsync(8000)
    expect(isPlatformApiUnreachable()).toBe(false)
    // Far longer than the longest pause of 60 seconds, so a probe that was still planned would
    // show up in the count.
    await vi.advanceTimersByTimeAsync(600_000)
    expect(sent).toHaveBeenCalledTimes(3)
  }
})

test('a session that the platform refuses is deleted, and new chats no longer use its models, but a late refusal changes nothing', async () => {
  openKeysForTest()
  const settle = vi.fn<PlatformServices['chooseDefaultModel']>(async () => {})
  givePlatform({ apiBaseUrl: () => platform.url, chooseDefaultModel: settle })
  setSessionToken(platform.url, 'current')
  platform.answer('/refuses', { status: 401 })
  // Sends a token of its own choice instead of the saved one, as a request from before a new
  // sign-in would.
  const ask = (token: string) => RPC_LINK.fetch(`${platform.url}/refuses`, { headers: { authorization: `Bearer ${token}` } })
  await ask('older')
  expect(getToken()).toBe('current')
  expect(settle).not.toHaveBeenCalled()
  // Now the refused token is the saved one, so it is deleted and the default model is chosen anew.
  await ask('current')
  expect(getToken()).toBeUndefined()
  expect(settle).toHaveBeenCalledWith({ replacing: 'ours' })
})
