/*
 * Runs live dictation against a real WebSocket server on this computer that plays the platform.
 * Before each test a fresh server, session token and limiter with a single slot are set up; a test
 * then scripts the server's side, either with a connection listener or by setting a refusal, and
 * compares the events that the client yields. After each test the slot is acquired once more,
 * which shows that the stream gave it back. The last test covers microphone access and needs no
 * stream.
 */
import { createServer } from 'node:http'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WebSocketServer, type WebSocket } from 'ws'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { openKeysForTest } from '../../base/keys/key-protector.fixture.ts'
import { givePlatform } from '../platform.fixture.ts'
import { createHostedLimiter } from '../requests/hosted-limiter.ts'
import { hasToken, setSessionToken } from '../session/session-store.ts'
import { feedDictation, finishDictation, listenForDictation, type DictationEvent } from './live-dictation.ts'
import { microphoneAccess, openMicrophoneSettings } from './microphone.ts'

let server: ReturnType<typeof createServer>
let platform: WebSocketServer
let url: string
/**
 * The status line with which the server answers instead of upgrading, such as "429 Too Many
 * Requests". Undefined lets the connection through.
 */
let refusal: string | undefined
let keys: ReturnType<typeof openKeysForTest>
beforeEach(async () => {
  refusal = undefined
  platform = new WebSocketServer({ noServer: true })
  server = createServer().on('upgrade', (request, socket, head) => {
    if (refusal) return socket.end(`HTTP/1.1 ${refusal}\r\nContent-Length: 0\r\n\r\n`)
    return platform.handleUpgrade(request, socket, head, (opened) => platform.emit('connection', opened, request))
  })
  // Port 0 lets the system pick a free one, so the address is known only after the server listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  givePlatform({ apiBaseUrl: () => url })
  keys = openKeysForTest()
  setSessionToken(url, 'mine')
  // With one slot, a stream that kept it would hold up the acquire in afterEach.
  getWorkspaceConfig().hostedLimiter = createHostedLimiter({ atOnce: 1, moreForPriority: 0 })
})
afterEach(async () => {
  // However a stream ended, its slot is free again.
  const release = await getWorkspaceConfig().hostedLimiter?.acquire({ key: 'next', signal: AbortSignal.timeout(1000) })
  release?.()
  server.closeAllConnections()
  server.close()
})

async function listen(onEvent: (event: DictationEvent) => void = () => {}, signal?: AbortSignal): Promise<DictationEvent[]> {
  const heard: DictationEvent[] = []
  for await (const event of listenForDictation({ signal, surface: 'composer' })) {
    heard.push(event)
    // Runs before the next event is requested, so a callback can feed, finish or abort while the
    // stream waits.
    onEvent(event)
  }
  return heard
}

test('text appears while the person speaks, and the rest after Stop', async () => {
  platform.on('connection', (socket: WebSocket) => {
    socket.on('message', (data, isBinary) => {
      const say = (event: DictationEvent) => socket.send(JSON.stringify(event))
      // Audio arrives as binary frames and is echoed as provisional text. A text frame is the
      // request to finish, answered with the final text and the end.
      if (isBinary) say({ type: 'text', final: false, text: (data as Buffer).toString() })
      else say({ type: 'text', final: true, text: 'Hello there' })
      if (!isBinary) say({ type: 'end', complete: true })
    })
  })
  const heard = await listen((event) => {
    if (event.type === 'open') feedDictation(event.id, Buffer.from('Hello'))
    // The id is known from the earlier open event, so the first provisional text triggers Stop.
    if (event.type === 'text' && !event.final && heardId) finishDictation(heardId)
    if (event.type === 'open') heardId = event.id
  })
  expect(heard).toEqual([
    { type: 'open', id: heardId },
    { type: 'text', final: false, text: 'Hello' },
    { type: 'text', final: true, text: 'Hello there' },
    { type: 'end', complete: true },
  ])
  // Late audio is ignored.
  feedDictation(heardId!, Buffer.from('late'))
})
/**
 * Declared below the test that uses it, which works because test bodies run after the whole module
 * has been evaluated.
 */
let heardId: string | undefined

test.each([
  ['429 Too Many Requests', 'rate-limited'],
  ['401 Unauthorized', 'signed-out'],
])('a platform that answers %s has no stream', async (answer, kind) => {
  refusal = answer
  expect(await listen()).toEqual([{ type: 'unavailable', failure: { kind } }])
  // A 401 means the token is no longer accepted, so it is forgotten. Being rate limited says
  // nothing about the token, so it stays.
  expect(hasToken()).toBe(kind !== 'signed-out')
})

test('a refused session ends the stream, even if it cannot be removed from the computer', async () => {
  refusal = '401 Unauthorized'
  // The token can't be removed now, so it is still there afterwards, yet the listener must still
  // hear that it is signed out.
  keys.protector.isLocked = true
  expect(await listen()).toEqual([{ type: 'unavailable', failure: { kind: 'signed-out' } }])
  expect(hasToken()).toBe(true)
})

test('a broken stream is reported as lost, one that never opened as unavailable, and a canceled one just ends', async () => {
  platform.on('connection', (socket: WebSocket) => socket.terminate())
  expect((await listen()).map(({ type }) => type)).toEqual(['open', 'lost'])
  // Without a listener the server leaves the connection open, so the abort is what ends the next
  // stream.
  platform.removeAllListeners('connection')
  const given = new AbortController()
  expect((await listen(() => given.abort(), given.signal)).map(({ type }) => type)).toEqual(['open'])
  // A signal that has already aborted yields no event, not even a failure.
  expect(await listen(undefined, AbortSignal.abort())).toEqual([])
  // Nothing is expected to listen on port 1, so the connection fails before it opens.
  givePlatform({ apiBaseUrl: () => 'http://127.0.0.1:1' })
  setSessionToken('http://127.0.0.1:1', 'mine')
  expect(await listen()).toEqual([{ type: 'unavailable', failure: { kind: 'connection' } }])
})

test('after a denied microphone, a restart is only requested on a Mac, once the person has been in the settings', async () => {
  const opened: string[] = []
  givePlatform({
    microphone: { status: () => 'denied', request: async () => {} },
    openSystemSettings: async (address) => void opened.push(address),
  })
  const after = { linux: 'unsupported', win32: 'denied', darwin: 'reopen' } as const
  for (const [system, access] of Object.entries(after)) {
    await openMicrophoneSettings(system as NodeJS.Platform)
    expect(microphoneAccess(system as NodeJS.Platform)).toBe(access)
  }
  // Linux adds no address, and the other two follow in the order of the entries above.
  expect(opened).toEqual(['ms-settings:privacy-microphone', expect.stringContaining('Privacy_Microphone')])
})
