/*
 * Sends HTTP requests through a started workspace server to local servers that play the provider,
 * and checks what arrives on either side. Before each test, one provider and one workspace server
 * start, and the shared `provider`, `config`, `workspace` and `stop` are set anew. Tests then
 * replace `provider.answer` or reassign `config` while the server runs. A test that starts its own
 * workspace server first stops the old one and puts the new one into `stop`, so that the cleanup
 * ends the right one.
 */
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { Server as NetServer, type AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { createGzip } from 'node:zlib'
import { once } from 'node:events'
import { createOpenAI } from '@ai-sdk/openai'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import type { PlatformRefusal } from '@tesselwick/ai-gateway/lib/platform-refusal.ts'
import { streamText } from 'ai'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createActor } from 'xstate'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { internalURL } from '../proxy/addresses.ts'
import { createAIGatewayApp } from '../proxy/gateway-app.ts'
import { getInternalKey } from './internal-key.ts'
import { getWorkspaceServerURL, reachWorkspaceServer } from './server-url.ts'
import { workspaceServerLogic, type WorkspaceServerReport } from './workspace-server.ts'

type Seen = { body: string; headers: IncomingHttpHeaders; url: string }
type Provider = { address: string; seen: Seen[]; server: Server; answer: (outgoing: ServerResponse, request: Seen) => unknown }

const providers: Provider[] = []
let provider: Provider
let config: AIProviderConfig
let workspace: Partial<WorkspaceConfig>
/**
 * Stops the current workspace server. A test may call it early; the cleanup then calls it again,
 * which a stopped actor ignores.
 */
let stop: () => void

/** A local provider that answers exactly the bytes that the test says. */
async function startProvider(): Promise<Provider> {
  const server = createServer((incoming, outgoing) => void respond(incoming, outgoing))
  // Port 0 lets the system pick a free port, so several providers can run at once. The address is
  // known only after 'listening'.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const started: Provider = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    seen: [],
    server,
    // `respond` looks this function up for each request, so a test can replace it at any time.
    answer: (outgoing) => outgoing.end('ok'),
  }
  async function respond(incoming: IncomingMessage, outgoing: ServerResponse) {
    let body = ''
    // Decoding in the stream keeps a character whole when its bytes are split between two chunks.
    for await (const chunk of incoming.setEncoding('utf8')) body += chunk as string
    const request = { body, headers: incoming.headers, url: incoming.url ?? '' }
    // Recorded before the answer goes out, so a test that has its response can already read the
    // request here.
    started.seen.push(request)
    started.answer(outgoing, request)
  }
  providers.push(started)
  return started
}

/**
 * Runs the server's logic with a parent that only collects the reports. Listening takes time, so
 * callers must wait for a report before they use the port.
 */
function startWorkspace() {
  const reports: WorkspaceServerReport[] = []
  const actor = createActor(workspaceServerLogic, {
    input: {
      aiGatewayApp: createAIGatewayApp(),
      parentRef: { send: (event) => reports.push(event as WorkspaceServerReport) },
      workspaceConfig: workspace as WorkspaceConfig,
    },
  })
  actor.start()
  return { actor, reports }
}

beforeEach(async () => {
  provider = await startProvider()
  config = {
    id: 'c1',
    type: 'openai-compatible',
    apiKey: 'sk-provider',
    baseURL: `${provider.address}/v1`,
    cacheIdentifier: 'x',
  } as AIProviderConfig
  // The arrow function reads the variable `config` at each call, so a test that reassigns it
  // changes what the running server gets.
  workspace = { appVersion: '1.2.3', captureException: vi.fn<() => void>(), getAIProviderConfigs: () => [config] }
  const { actor, reports } = startWorkspace()
  await vi.waitUntil(() => reports.length)
  stop = () => actor.stop()
})
afterEach(() => {
  stop()
  // `splice(0)` empties the list while handing over its entries, so the next test starts with
  // none.
  for (const { server } of providers.splice(0)) {
    server.close()
    // Ends connections that are kept alive or still streaming, for which `close` alone might wait.
    server.closeAllConnections()
  }
})

/**
 * Built anew at each call, because a test can change both the config and the port.
 */
const address = (path: string) => `${internalURL({ config, workspaceServerURL: getWorkspaceServerURL() })}${path}`
/**
 * Given headers come last, so a test can override the internal key that is otherwise sent.
 */
const ask = (path: string, { headers, ...init }: Omit<RequestInit, 'headers'> & { headers?: Record<string, string> } = {}) =>
  fetch(address(path), { ...init, headers: { authorization: `Bearer ${getInternalKey()}`, ...headers } })

test('a request reaches the provider with its own key and none of the app’s data', async () => {
  // These characters take more bytes than string units: the JSON has a length of 19 but 23 bytes.
  // A 'content-length' counted in characters would fail below.
  const body = JSON.stringify({ text: 'Größe 🌍' })
  const headers = { 'content-type': 'application/json', 'x-client-session-id': 'chat', 'x-custom': 'kept' }
  const response = await ask('/chat/completions?a=b%20c', { method: 'POST', body, headers })
  expect(await response.text()).toBe('ok')
  const [seen] = provider.seen
  expect([seen.url, seen.body]).toEqual(['/v1/chat/completions?a=b%20c', body])
  expect(seen.headers).toMatchObject({
    authorization: 'Bearer sk-provider',
    'content-length': String(Buffer.byteLength(body)),
    'content-type': 'application/json',
    host: provider.address.slice('http://'.length),
    'x-custom': 'kept',
  })
  // The client sent 'chat' as its session id, which must not show up at this provider.
  expect(JSON.stringify(seen.headers)).not.toMatch(/internal|chat/)
})

test('only model clients of this process are accepted', async () => {
  const status = async (headers: Record<string, string>, url = address('/models')) => {
    const response = await fetch(url, { headers })
    return [response.status, await response.json()]
  }
  const key = getInternalKey()
  expect(await status({ authorization: 'Bearer wrong' })).toEqual([401, { error: 'Missing or invalid internal API key' }])
  // Even the right key doesn't help a request that names a foreign origin.
  expect((await status({ 'x-api-key': key, origin: 'https://evil.test' }))[0]).toBe(403)
  expect(provider.seen).toEqual([])
  // The empty `authorization` replaces the bearer token from `ask`, so the other header alone has
  // to carry the key.
  expect((await ask('/models', { headers: { authorization: '', 'x-goog-api-key': key } })).status).toBe(200)
  expect(await status({ 'x-api-key': key }, address('/models').replace('c1', 'c2'))).toEqual([
    404,
    { error: { message: 'Provider config for c2 not found', type: 'gateway_error' }, type: 'error' },
  ])
})

test('once the server is closed, nobody is sent to its port, because another program may take it', () => {
  stop()
  expect(getWorkspaceServerURL).toThrow('The workspace server is not listening')
})

test('a server that couldn’t listen at the start tries again for the next message', async () => {
  stop()
  // Only the next call is replaced. The first attempt to listen fails, and the retry uses the real
  // method.
  vi.spyOn(NetServer.prototype, 'listen').mockImplementationOnce(function (this: NetServer) {
    // Emitted in a later turn, as `listen` reports a failure through an event after it has
    // returned.
    setImmediate(() => this.emit('error', Object.assign(new Error('too many open files'), { code: 'EMFILE' })))
    return this
  })
  const { actor, reports } = startWorkspace()
  stop = () => actor.stop()
  await vi.waitFor(() => expect(reports).toMatchObject([{ type: 'workspaceServer.error' }]))
  // The left side has to run first: it makes the server listen, and only then does the getter on
  // the right have a port to return.
  expect(await reachWorkspaceServer()).toBe(getWorkspaceServerURL())
  expect((await ask('/models')).status).toBe(200)
})

test('a compressed answer is passed on in pieces, uncompressed', async () => {
  const received: string[] = []
  provider.answer = async (outgoing) => {
    outgoing.writeHead(200, { 'content-encoding': 'gzip', 'content-type': 'text/event-stream' })
    const gzip = createGzip()
    gzip.pipe(outgoing)
    for (const piece of ['one ', 'two ', 'three']) {
      gzip.write(piece)
      // Without the flush, gzip would hold back such small pieces, and the wait for their arrival
      // would fail.
      gzip.flush()
      // Send the next piece only when this one has arrived.
      await vi.waitFor(() => expect(received.join('')).toContain(piece))
    }
    gzip.end()
  }
  const response = await ask('/chat/completions', { method: 'POST', body: '{}' })
  // The client gets plain text, so a header that still announced gzip would be wrong.
  expect(response.headers.get('content-encoding')).toBeNull()
  // The provider watches this array before it sends more, so the answer must be read while it is
  // still being written.
  for await (const chunk of response.body ?? []) received.push(new TextDecoder().decode(chunk))
  expect(received.join('')).toBe('one two three')
})

test('a redirect passes no key to another host, and no content anywhere', async () => {
  const other = await startProvider()
  config = { ...config, type: 'anthropic', baseURL: provider.address }
  provider.answer = (outgoing) => outgoing.writeHead(302, { location: `${other.address}/moved` }).end()
  // The GET is followed: 'ok' is the other provider's default answer, as the first one only
  // redirects.
  expect(await (await ask('/models')).text()).toBe('ok')
  expect(other.seen[0].url).toBe('/moved')
  expect(JSON.stringify(other.seen)).not.toMatch(/sk-provider|internal/)
  const posted = await ask('/messages', { method: 'POST', body: 'secret' })
  // The other server still has just the one request from before, so the posted body was not sent
  // there.
  expect([posted.status, other.seen.length]).toEqual([500, 1])
  expect(await posted.text()).toContain('sent the request on to')
})

test('an interrupted answer is interrupted for the client too, and a client that disconnects ends the request', async () => {
  provider.answer = (outgoing) => {
    outgoing.write('half')
    setTimeout(() => outgoing.destroy(), 20)
  }
  // `ask` itself succeeds, because the answer has begun by then. The failure shows only while the
  // body is read.
  await expect(ask('/x').then((response) => response.text())).rejects.toThrow('terminated')

  const leaving = new AbortController()
  // Resolves when the provider's side of the connection closes. If the client's departure weren't
  // passed on, the test would run into its time limit.
  const left = new Promise((resolve) => {
    provider.answer = (outgoing) => {
      outgoing.once('close', resolve)
      outgoing.write('begun')
    }
  })
  const response = await ask('/x', { signal: leaving.signal })
  // Waits for the first piece, so that the client leaves in the middle of an answer.
  await response.body?.getReader().read()
  leaving.abort()
  await left
  // The same before any answer has arrived.
  const silent = new AbortController()
  const gone = new Promise((resolve) => {
    provider.answer = (outgoing) => {
      outgoing.once('close', resolve)
      // The client leaves from inside the provider's answer, when the request has surely arrived
      // but no byte has been sent back.
      silent.abort()
    }
  })
  await expect(ask('/x', { signal: silent.signal })).rejects.toThrow('aborted')
  await gone
  // Neither a broken answer nor a client that leaves counts as an error of the app.
  expect(workspace.captureException).not.toHaveBeenCalled()
})

// Each row names the case, the provider's status, the text it repeats, the limit in megabytes and
// how reading ends. Events with line breaks may run up to 256 MB in total, while a single line
// without a break ends by 64 MB.
test.each([
  ['reply', 200, `data: ${'x'.repeat(2000)}\n\n`, 256, 'fails in the end'],
  ['line', 200, 'x', 64, 'fails in the end'],
  ['page in place of a refusal', 502, '<p>Sorry</p>\n', 0.25, 'is cut'],
])('an endless %s takes no memory', async (_, status, text, megabytes, end) => {
  // `alloc` repeats the text until 256 KB are full. An event of the first row has 2,008 bytes, so
  // a chunk holds about 130.
  const chunk = Buffer.alloc(256 * 1024, text)
  let sent = 0
  let received = 0
  let mostHeld = 0
  provider.answer = async (outgoing) => {
    outgoing.writeHead(status)
    const left = once(outgoing, 'close')
    while (!outgoing.destroyed) {
      sent += chunk.length
      // `write` returns false when the buffer is full; going on regardless would pile up memory in
      // the provider itself. `left` is needed because 'drain' doesn't come once the connection has
      // closed.
      if (!outgoing.write(chunk)) await Promise.race([new Promise((resolve) => outgoing.once('drain', resolve)), left])
    }
  }
  const response = await ask('/x')
  const read = async () => {
    for await (const piece of response.body ?? []) {
      received += piece.length
      // The difference is what lies between provider and client, in the proxy and in the sockets'
      // buffers. The client's pauses last for the first 10 MB (40 chunks of 256 KB), so a proxy
      // that read ahead without restraint would show here.
      mostHeld = Math.max(mostHeld, sent - received)
      // At first, the client is slower than its provider.
      if (received < chunk.length * 40) await wait(1)
    }
    return 'is cut'
  }
  // An error while reading becomes 'fails in the end'; a body that ends normally gives 'is cut'.
  expect(await read().catch(() => 'fails in the end')).toBe(end)
  expect(received).toBeLessThanOrEqual(megabytes * 1024 * 1024)
  // Shows that the limit isn't reached much too early. For 0.25 MB the bound is negative, so there
  // only the upper one counts.
  expect(received).toBeGreaterThan((megabytes - 1) * 1024 * 1024)
  expect(mostHeld).toBeLessThan(16 * 1024 * 1024)
})

test('a provider’s refusal passes unchanged, and an unreachable provider is named', async () => {
  provider.answer = (outgoing) => outgoing.writeHead(429, { 'retry-after': '7' }).end('{"error":"slow"}')
  const refused = await ask('/x')
  expect([refused.status, refused.headers.get('retry-after'), await refused.text()]).toEqual([429, '7', '{"error":"slow"}'])
  // Nothing is expected to listen on port 1, so the connection fails.
  config = { ...config, baseURL: 'http://127.0.0.1:1' }
  const unreachable = await ask('/x')
  expect(await unreachable.json()).toMatchObject({
    error: { code: 'provider_unreachable', message: expect.stringContaining("Can't reach 127.0.0.1:1: ") },
  })
})

test('an interrupted reply is a retryable failure for the model client', async () => {
  config = { ...config, type: 'openai', baseURL: provider.address }
  const events = [
    { type: 'response.created', response: { id: 'r', created_at: 1, model: 'm' } },
    { type: 'response.output_item.added', output_index: 0, item: { type: 'message', id: 'i' } },
    { type: 'response.output_text.delta', item_id: 'i', output_index: 0, content_index: 0, delta: 'Half' },
  ]
  provider.answer = (outgoing) => {
    outgoing.writeHead(200, { 'content-type': 'text/event-stream' })
    // The HTTP answer ends normally, but the events stop after a delta, without a
    // `response.completed`. The interruption can be seen only in the content.
    outgoing.end(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''))
  }
  const model = createOpenAI({ apiKey: getInternalKey(), baseURL: address('') }).responses('m')
  const errors: unknown[] = []
  // With `maxRetries: 0` there is one request, and its error arrives in `onError` while the text
  // stream simply ends.
  const result = streamText({ model, prompt: 'Hello', maxRetries: 0, onError: ({ error }) => void errors.push(error) })
  let text = ''
  for await (const part of result.textStream) text += part
  expect([text, errors.length]).toEqual(['Half', 1])
  expect(classifyProviderError(errors[0])).toEqual({ kind: 'transient', evidence: 'structured' })
  expect(provider.seen[0].headers.authorization).toBe('Bearer sk-provider')
})

test('the platform is told who asks, gives each request a slot and says why it refuses', async () => {
  // The server collects the gateway's values once at its start, so it is started again after
  // `workspace` has its new members.
  stop()
  const released: unknown[] = []
  const refusals: PlatformRefusal[] = []
  // Grants each slot at once and records, when it is given back, its key and the refusal that
  // ended the request.
  workspace.hostedLimiter = {
    acquire:
      async ({ key }) =>
      (ended) =>
        void released.push([key, ended?.refusal]),
  }
  workspace.reportPlatformRefusal = (refusal) => refusals.push(refusal)
  // Changes the key that the provider gets, which shows that the renewal comes before the request
  // is sent.
  workspace.refreshExpiredCredentials = async (id) => {
    config = { ...config, apiKey: `renewed-${id}` }
  }
  config = { ...config, type: 'tesselwick', baseURL: provider.address }
  const { actor, reports } = startWorkspace()
  stop = () => actor.stop()
  await vi.waitFor(() => expect(reports).toHaveLength(1))

  const headers = { 'x-client-session-id': 'chat-1' }
  expect(await (await ask('/chat/completions', { method: 'POST', body: '{}', headers })).text()).toBe('ok')
  expect(provider.seen[0].headers).toMatchObject({
    authorization: 'Bearer renewed-c1',
    'x-client-name': 'tesselwick-desktop',
    'x-client-session-id': 'chat-1',
    'x-client-version': '1.2.3',
  })
  const body = JSON.stringify({ error: { code: 'concurrency-limit', message: 'Busy', limit: 3 } })
  provider.answer = (outgoing) => outgoing.writeHead(429, { 'retry-after': '0' }).end(body)
  expect(await (await ask('/chat/completions', { method: 'POST', body: '{}' })).text()).toBe(body)
  // The slot may be given back after the client has its answer, hence the wait. The second request
  // named no session, so its key is 'shared'.
  await vi.waitFor(() =>
    expect(released).toEqual([
      ['chat-1', undefined],
      ['shared', 'concurrency-limit'],
    ]),
  )
  expect(refusals).toEqual([
    { at: expect.any(Number), code: 'concurrency-limit', details: { limit: 3 }, message: 'Busy', path: '/chat/completions', status: 429 },
  ])
})
