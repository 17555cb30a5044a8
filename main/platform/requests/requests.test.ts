/*
 * Sends web searches and recordings through the client code to a platform on the loopback
 * interface, then checks what arrived there and how each answer becomes a result. Before each test
 * a new platform is started, a session is stored for its address, and a limiter with a single
 * place is installed, so a search that kept its place would block the next request. Most failures
 * are expected as returned values, not as exceptions. The last test drives a limiter of its own
 * and needs no platform.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { transcribeDictation } from '../dictation/transcribe.ts'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from '../platform.fixture.ts'
import { notePlatformApiAnswered } from '../reachability.ts'
import { setSessionToken } from '../session/session-store.ts'
import { createHostedLimiter } from './hosted-limiter.ts'
import { searchWeb } from './search-web.ts'

let platform: LoopbackPlatform
beforeEach(async () => {
  platform = await startLoopbackPlatform()
  givePlatform({ apiBaseUrl: () => platform.url, systemCountry: () => 'CH' })
  openKeysForTest()
  // Tokens are looked up by the origin of `apiBaseUrl()`, so the session must be stored under this
  // server's address, which is known only once it has started.
  setSessionToken(platform.url, 'mine')
  // With one place and none extra for priority, a single held place makes the next request wait,
  // whichever lane it uses.
  getWorkspaceConfig().hostedLimiter = createHostedLimiter({ atOnce: 1, moreForPriority: 0 })
})
afterEach(async () => {
  notePlatformApiAnswered()
  await platform.close()
})
const search = (signal?: AbortSignal) => searchWeb({ input: { query: 'choirs' }, sessionId: 'chat-1', signal })
const speak = (audio: Blob, signal?: AbortSignal) => transcribeDictation({ audio, signal, surface: 'composer' })
const recording = new Blob(['sound'])

test('a search is sent with the account, and with where the person is', async () => {
  const results = [{ title: 'Choirs', text: 'They sing', url: 'https://choirs.test' }]
  // `costDollars` isn't in the response schema, so zod drops it and the expected data below has
  // only `results`.
  platform.answer('/search', { body: { results, costDollars: 1 } })
  expect(await search()).toEqual({ ok: true, data: { results } })
  const [{ body, headers }] = platform.asked('/search')
  expect(JSON.parse(body)).toEqual({ query: 'choirs', userLocation: 'CH' })
  expect(headers).toMatchObject({ authorization: 'Bearer mine', 'x-client-session-id': 'chat-1', 'x-client-name': 'tesselwick-desktop' })
})

// Each row gives the answer, then the expected type, message and body. An `error` text in a JSON
// body becomes the message; otherwise the status is named. Rows without a status are successful
// answers whose content doesn't fit the schema. The raw body is passed on in each case, even when
// it is empty.
test.each([
  [{ status: 500, body: { error: 'Too busy', busy: true } }, 'request-failed', 'Too busy', '{"error":"Too busy","busy":true}'],
  [{ status: 502, body: '<html>' }, 'request-failed', 'Web search failed with status 502.', '<html>'],
  [{ status: 401 }, 'not-authenticated', 'Web search failed with status 401.', ''],
  [{ body: 'not JSON' }, 'request-failed', 'Web search returned an unexpected response.', 'not JSON'],
  [{ body: { results: [{}] } }, 'request-failed', 'Web search returned an unexpected response.', '{"results":[{}]}'],
])('a search that is answered with %o is an error that the agent can read', async (answer, errorType, errorMessage, responseBody) => {
  platform.answer('/search', answer)
  expect(await search()).toEqual({ ok: false, errorType, errorMessage, responseBody })
  // The slot was released.
  await getWorkspaceConfig().hostedLimiter?.acquire({ key: 'next', signal: AbortSignal.timeout(1000) })
})

test('signed out, nothing is sent', async () => {
  setSessionToken(platform.url, undefined)
  expect(await search()).toMatchObject({ errorType: 'not-authenticated', errorMessage: 'Sign in to Tesselwick to search the web.' })
  expect(await speak(recording)).toEqual({ ok: false, failure: { kind: 'signed-out' } })
  // The platform records what reaches it, so an empty list shows that the missing session was
  // noticed before any request.
  expect(platform.requests).toEqual([])
})

test('a canceled request ends both while it waits for a slot and while it is running', async () => {
  // Takes the only place under another key, so that the calls below have to wait.
  const release = await getWorkspaceConfig().hostedLimiter?.acquire({ key: 'other' })
  const waiting = new AbortController()
  // Both calls are started without `await`, so they are already under way when the signal aborts.
  const answers = [search(waiting.signal), speak(recording, waiting.signal)]
  waiting.abort()
  expect(await Promise.all(answers)).toMatchObject([{ errorType: 'canceled' }, { failure: { kind: 'canceled' } }])
  expect(platform.requests).toEqual([])
  // Without this, the searches in the loop would wait for a place that never becomes free.
  release?.()
  for (const ask of [search, (signal: AbortSignal) => speak(recording, signal)]) {
    // An aborted signal stays aborted, so each round needs a controller of its own.
    const asking = new AbortController()
    // Aborts while the platform is handling the request, which proves that the request was already
    // running. The status 500 must not decide the outcome: `searchWeb` looks at the caller's
    // signal before it reports a failure.
    const gaveUp = () => {
      asking.abort()
      return { status: 500 }
    }
    platform.answer('/search', gaveUp)
    platform.answer('/dictation', gaveUp)
    // The two results have different shapes, `errorType` in one and `failure.kind` in the other,
    // so the value is looked for in their JSON text.
    expect(JSON.stringify(await ask(asking.signal))).toContain('"canceled"')
  }
})

test('an unreachable platform is reported as such', async () => {
  givePlatform({ apiBaseUrl: () => 'http://127.0.0.1:1' })
  // The changed address has no session yet. Without this line both calls would end as signed out
  // and never try to connect.
  setSessionToken('http://127.0.0.1:1', 'mine')
  expect(await search()).toMatchObject({ errorType: 'request-failed', errorMessage: 'Web search request failed: fetch failed.' })
  expect(await speak(recording)).toEqual({ ok: false, failure: { kind: 'connection' } })
})

// Status 400 is split by its message: exactly "No audio" means `no-audio`, while the longer "No
// audio track" is an ordinary rejection. The successful answer "words" isn't JSON and counts as a
// fault of the server.
test.each([
  [{ status: 413 }, 'too-large'],
  [{ status: 429 }, 'rate-limited'],
  [{ status: 400, body: { error: 'No audio' } }, 'no-audio'],
  [{ status: 400, body: { error: 'No audio track' } }, 'rejected'],
  [{ status: 415 }, 'unsupported-audio'],
  [{ status: 503 }, 'server'],
  [{ body: 'words' }, 'server'],
  [{ status: 401 }, 'signed-out'],
])('a recording answered with %o failed with %s', async (answer, kind) => {
  platform.answer('/dictation', answer)
  expect(await speak(recording)).toEqual({ ok: false, failure: { kind } })
})

test('a recording is sent unchanged, and returned as text', async () => {
  platform.answer('/dictation', { body: { text: 'Good morning' } })
  expect(await speak(recording)).toEqual({ ok: true, text: 'Good morning' })
  await transcribeDictation({ audio: new Blob(['sound'], { type: 'audio/mp4' }), language: 'de', surface: 'composer' })
  const [first, second] = platform.asked('/dictation')
  // The first recording is a blob without a type, so this content type is the default. The second
  // one brings its own.
  expect(first.headers).toMatchObject({ 'content-type': 'audio/webm', 'x-tesselwick-dictation-surface': 'composer' })
  expect(first.body).toBe('sound')
  expect(second.headers['content-type']).toBe('audio/mp4')
  expect(second.query.get('language')).toBe('de')
})

test('slots go to dictation first, then to the chat with the fewest, and each is released once', async () => {
  const limiter = createHostedLimiter({ atOnce: 2, moreForPriority: 0 })
  const order: string[] = []
  const take = async (key: string, lane?: 'priority') => {
    const release = await limiter.acquire({ key, lane })
    order.push(key)
    return release
  }
  // The chat "busy" now holds both places, so everything that follows has to queue.
  const [first, second] = [await take('busy'), await take('busy')]
  const later = [take('busy'), take('quiet'), take('voice', 'priority')]
  const given = new AbortController()
  const gone = limiter.acquire({ key: 'gone', signal: given.signal })
  // Giving up removes the entry from the queue, so "gone" can't be handed a place later, although
  // its chat holds none.
  given.abort(new Error('gave up'))
  await expect(gone).rejects.toThrow('gave up')
  first()
  // The second call must do nothing. If it freed a place again, another waiting request would be
  // let in while "voice" is still running.
  first()
  const voice = await later[2]
  expect(order).toEqual(['busy', 'busy', 'voice'])
  // "busy" still holds one place and "quiet" none, so "quiet" goes first although "busy" queued
  // earlier.
  voice()
  await later[1]
  // "quiet" keeps its place; this frees the other one for the last request in the queue.
  second()
  await later[0]
  expect(order.slice(3)).toEqual(['quiet', 'busy'])
})
