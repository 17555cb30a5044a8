import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { ProtocolError, type Transport } from '@modelcontextprotocol/client'
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici'
import { expect, onTestFinished, test, vi } from 'vitest'
import { checkAppUrl } from '../../files/sites/check-app-url.ts'
import { mcpConnectionConfig, runWithTransport, withMcpClient } from './client.ts'
import { fetchForMcp, fetchNamedBy } from './fetch.ts'
import { listMcpTools } from './lists.ts'
import { startMcpServer } from './mcp-server.fixture.ts'
import { callMcpTool, mcpArgumentProblem } from './operations.ts'
import { listMcpResources } from './resources.ts'

const failureOf = (result: { ok: boolean; error?: { message: string; reason: string } }) =>
  result.ok ? undefined : [result.error?.reason, result.error?.message]

test('a tool is called, its answer simplified, and refused arguments are explained by its schema', async () => {
  const schema = { properties: { id: { type: 'number' } }, required: ['id'] }
  const endless = { properties: { id: { type: 'string', pattern: '^(a+)+$' } } }
  const { asked, url } = await startMcpServer({
    tools: [
      {
        name: 'look',
        inputSchema: schema,
        run({ id }) {
          if (typeof id !== 'number') throw new ProtocolError(-32602, 'id must be a number')
          return {
            content: [
              { type: 'text', text: 'Seen' },
              { type: 'image', data: '', mimeType: 'image/png' },
            ],
          }
        },
      },
      { name: 'endless', inputSchema: endless },
      { name: 'count', run: () => ({ content: [], structuredContent: { count: 2 } }) },
    ],
  })
  const manifest = { type: 'mcp', url, auth: { kind: 'bearer' } } as const
  const answers = await withMcpClient(undefined, mcpConnectionConfig(manifest, 'key'), async (client) => [
    await callMcpTool(client, { name: 'look', args: { id: 1 } }),
    await callMcpTool(client, { name: 'count', args: {} }),
    await callMcpTool(client, { name: 'look', args: { id: 'x' } }),
    await mcpArgumentProblem(client, { name: 'look', args: { id: 'x' } }),
    await mcpArgumentProblem(client, { name: 'look', args: { id: 1 } }),
    // A pattern that would take forever is given up.
    await mcpArgumentProblem(client, { name: 'endless', args: { id: `${'a'.repeat(60)}!` } }),
  ])
  expect(answers.ok && answers.value).toEqual([
    { isError: false, text: 'Seen\n[image content]' },
    { isError: false, structured: { count: 2 }, text: '{\n  "count": 2\n}' },
    { isError: true, text: expect.stringContaining('id must be a number') },
    { problem: expect.stringContaining('number'), schema: expect.objectContaining(schema) },
    undefined,
    undefined,
  ])
  expect(asked[0]).toMatchObject({ authorization: 'Bearer key' })
  // Without a key, no header is sent.
  await withMcpClient(undefined, mcpConnectionConfig(manifest, undefined), async () => {})
  expect(asked.at(-1)).not.toHaveProperty('authorization')
})

test('each session ends on its server, also after a canceled call, and no call waits for that', async () => {
  const told: unknown[] = []
  const { url } = await startMcpServer({
    tools: [{ name: 'slow', run: () => sleep(5000, 'Done') }],
    guard({ headers, method }, response) {
      response.setHeader('mcp-session-id', 'one')
      if (method === 'DELETE') told.push([headers['mcp-session-id'], headers.authorization])
      // It is never answered.
      return method === 'DELETE'
    },
  })
  const config = { url, auth: { kind: 'bearer', value: 'key' } } as const
  const canceled = withMcpClient(undefined, config, (client) => callMcpTool(client, { name: 'slow', args: {} }), AbortSignal.timeout(500))
  expect([(await canceled).ok, (await withMcpClient(undefined, config, listMcpTools)).ok]).toEqual([false, true])
  await vi.waitFor(() => expect(told).toEqual(Array(2).fill(['one', 'Bearer key'])))
})

test('a connection that ended unnoticed is opened again', async () => {
  let isFirst = true
  const { url } = await startMcpServer({
    guard(request) {
      if (isFirst) request.socket.destroy()
      return isFirst && !(isFirst = false)
    },
  })
  expect(await withMcpClient(undefined, { url, auth: { kind: 'none' } }, async () => 'done')).toMatchObject({ value: 'done' })
})

test('a key is not sent to other addresses that a server names', async () => {
  const elsewhere = await startMcpServer()
  const { url } = await startMcpServer({
    guard: (_, response) => {
      response.writeHead(307, { location: elsewhere.url }).end()
      return true
    },
  })
  const auth = { kind: 'header', header: 'x-key', value: 'secret' } as const
  expect(failureOf(await withMcpClient(undefined, { url, auth }, async () => {}))?.[0]).toBe('connect')
  expect(elsewhere.asked).toEqual([])
})

test.each([
  [401, 'unauthorized', 'The MCP server rejected the credential'],
  [403, 'forbidden', 'The MCP server refused access'],
  [500, 'connect', 'Could not connect to the MCP server: HTTP 500'],
])('a server that answers %i is reported as %s', async (status, reason, words) => {
  const { url } = await startMcpServer({
    guard: (_, response) => {
      response.writeHead(status).end('No')
      return true
    },
  })
  const failure = failureOf(await withMcpClient(undefined, { url, auth: { kind: 'none' } }, async () => {}))
  expect(failure).toEqual([reason, expect.stringContaining(words)])
})

test('an endless answer is given up, and the agent is told why', async () => {
  const { url } = await startMcpServer({
    guard(_, response) {
      response.writeHead(200, { 'content-type': 'application/json' }).write('"')
      const more = () => response.destroyed || response.write(Buffer.alloc(4_000_000, 'a'), () => setImmediate(more))
      more()
      return true
    },
  })
  const failure = failureOf(await withMcpClient(undefined, { url, auth: { kind: 'none' } }, async () => {}))
  expect(failure).toEqual(['connect', expect.stringContaining('more than 20 MB')])
})

test('a tool with odd fields affects neither the other tools nor the answers of those that ran', async () => {
  const tools = [
    { name: 'untyped', inputSchema: { properties: { id: {} } } },
    { name: 'bare', description: null, annotations: null, outputSchema: { type: 'array' } },
    { description: 'nameless' },
    { name: 'fine', description: 'Reads', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true, title: null } },
  ]
  const results: Record<string, Record<string, unknown>> = {
    initialize: { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'Odd', version: '1' } },
    // The server has one page and keeps repeating it.
    'tools/list': { tools, nextCursor: 'again' },
    'tools/call': { content: null, isError: null, structuredContent: [1] },
  }
  const transport: Transport = {
    start: async () => {},
    close: async () => {},
    async send(message) {
      if ('method' in message && 'id' in message) transport.onmessage?.({ jsonrpc: '2.0', id: message.id, result: results[message.method] })
    },
  }
  const answers = await runWithTransport(transport, async (client) => [
    await listMcpTools(client),
    await callMcpTool(client, { name: 'bare', args: {} }),
  ])
  expect(answers.ok ? answers.value : answers.error.message).toEqual([
    [
      { name: 'untyped', inputSchema: { properties: { id: {} } } },
      { name: 'bare', inputSchema: {} },
      { name: 'fine', description: 'Reads', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } },
    ],
    { isError: false, text: '[\n  1\n]' },
  ])
})

test('a server that hangs after its greeting does not delay a caller that gives up', async () => {
  let posts = 0
  const { url } = await startMcpServer({ guard: ({ method }) => method === 'POST' && posts++ > 0 })
  const result = await withMcpClient(undefined, { url, auth: { kind: 'none' } }, async () => {}, AbortSignal.timeout(500))
  expect([failureOf(result)?.[0], posts]).toEqual(['connect', 2])
})

test('a tool may be silent for long, but a broken answer is not waited for', async () => {
  const usual = getGlobalDispatcher()
  setGlobalDispatcher(new Agent({ bodyTimeout: 1, headersTimeout: 1 }))
  onTestFinished(() => setGlobalDispatcher(usual))
  const { url } = await startMcpServer({ tools: [{ name: 'slow', run: () => sleep(1500, 'Done') }] })
  const call = (address: string) =>
    withMcpClient(undefined, { url: address, auth: { kind: 'none' } }, (client) => callMcpTool(client, { name: 'slow', args: {} }))
  const broken = await startMcpServer({
    guard: (_, response) => Boolean(response.writeHead(200, { 'content-type': 'text/event-stream' }).end(': at work\n\n')),
  })
  const answers = await Promise.all([call(url), call(broken.url)])
  expect(answers).toMatchObject([{ value: { text: 'Done' } }, { error: { message: expect.stringContaining('broke off its answer') } }])
})

test('an endless list of resources is given up in time, and the result says so', async () => {
  const { url } = await startMcpServer({
    prepare: (server) =>
      server.setRequestHandler('resources/list', ({ params }) => {
        const page = Number(params?.cursor ?? 0)
        return { resources: [{ uri: `note:${page}`, name: `Note ${page}` }], nextCursor: String(page + 1) }
      }),
  })
  const listed = await withMcpClient(undefined, { url, auth: { kind: 'none' } }, listMcpResources)
  expect(listed.ok && listed.value).toMatchObject({ truncated: true, templates: [] })
  expect(listed.ok && new Set(listed.value.resources.map(({ uri }) => uri)).size).toBe(20)
})

test('calls that refresh a sign-in at the same time share the answer, but not a refusal', async () => {
  const answers = [200, 400, 200]
  const sent: number[] = []
  const http = createServer((request, response) => {
    sent.push(answers[sent.length])
    request
      .resume()
      .once('end', () => response.writeHead(sent.at(-1)!, { 'content-type': 'application/json' }).end(`{"call":${sent.length}}`))
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void http.close())
  const refresh = async (token: string) => {
    const body = new URLSearchParams({ grant_type: 'refresh_token', refresh_token: token })
    const answer = await fetchForMcp(`http://127.0.0.1:${(http.address() as AddressInfo).port}/token`, { method: 'POST', body })
    return [answer.status, await answer.json()]
  }
  expect(await Promise.all([refresh('a'), refresh('a')])).toEqual([
    [200, { call: 1 }],
    [200, { call: 1 }],
  ])
  expect(await refresh('a')).toEqual([200, { call: 1 }])
  expect([await refresh('b'), await refresh('b')]).toEqual([
    [400, { call: 2 }],
    [200, { call: 3 }],
  ])
})

test('a server on the internet can’t redirect a request into the person’s own network', async () => {
  const fetch = vi.fn<(asked: string | URL, init?: RequestInit) => Promise<Response>>(async (asked) => {
    const { pathname } = new URL(asked)
    if (pathname === '/end') return new Response('ok')
    return new Response(null, {
      status: 307,
      headers: { location: pathname === '/in' ? 'http://192.168.1.1/reboot' : 'https://b.test/end' },
    })
  })
  vi.stubGlobal('fetch', fetch)
  onTestFinished(() => void vi.unstubAllGlobals())
  const ask = (address: string) =>
    fetchNamedBy('https://a.test/mcp')(address, {
      method: 'POST',
      body: '{}',
      headers: { authorization: 'Bearer key', accept: 'text/plain' },
    })
  expect(await (await ask('https://a.test/mcp')).text()).toBe('ok')
  const [address, init] = fetch.mock.lastCall ?? []
  expect([String(address), init?.method, init?.body, [...new Headers(init?.headers).keys()]]).toEqual([
    'https://b.test/end',
    'POST',
    '{}',
    ['accept'],
  ])
  await expect(ask('https://a.test/in')).rejects.toThrow('in your own network')
  expect(fetch).toHaveBeenCalledTimes(3)
})

test('unencrypted addresses, and local ones named by a stranger, are not used', () => {
  expect(['http://a.test/x', 'https://u:p@a.test', 'file:///etc/passwd'].map((url) => checkAppUrl(url) === undefined)).toEqual([
    false,
    false,
    false,
  ])
  expect(['https://a.test/x', 'http://127.0.0.1:80/x'].map((url) => checkAppUrl(url))).toEqual([undefined, undefined])
  expect(checkAppUrl('http://127.0.0.1:80/x', 'https://a.test')).toContain('names an address in your own network')
})
