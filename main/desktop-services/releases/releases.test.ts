/*
 * Tests the list of releases over real HTTP, so that headers, status codes and redirects go
 * through the actual `fetch`. `serve` starts a local server with the given answer and returns a
 * reader pointed at it. One test follows a list through caching, and the table gives answers that
 * must be rejected, each with its own reason.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createReleases } from './releases.ts'

const release = (version: string) => ({ version, publishedAt: '2026-11-02T08:00:00Z', body: `Notes of ${version}` })

async function serve(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  const server = createServer(answer).listen(0, '127.0.0.1')
  await new Promise((resolve) => server.once('listening', resolve))
  onTestFinished(() => server.close().closeAllConnections())
  return createReleases({ address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/releases.json` })
}

test('releases are listed newest first, without unreadable ones, and only sent when they change', async () => {
  const asked: (string | undefined)[] = []
  const releases = await serve((request, response) => {
    asked.push(request.headers['if-none-match'])
    if (request.headers['if-none-match'] === '"a"') return void response.writeHead(304).end()
    // `2.0.0` lacks a date and notes, and the date of `1.2.0` can't be parsed, so both are
    // dropped. `1.10.0` must precede `1.9.0`, which a comparison as text would reverse.
    const listed = [release('1.9.0'), { version: '2.0.0' }, { ...release('1.2.0'), publishedAt: 'soon' }, release('1.10.0')]
    return void response.setHeader('etag', '"a"').end(JSON.stringify(listed))
  })
  const both = await Promise.all([releases.list(), releases.list()])
  expect(both.map((list) => list.map(({ version }) => version))).toEqual([
    ['1.10.0', '1.9.0'],
    ['1.10.0', '1.9.0'],
  ])
  expect(await releases.notesFor('1.9.0')).toEqual(release('1.9.0'))
  expect(await releases.list()).toHaveLength(2)
  expect(await releases.notesFor('3.0.0')).toBeUndefined()
  // The simultaneous calls shared the first request, and the notes for `1.9.0` came from memory.
  // The later `list` and the unknown `3.0.0` each asked again with the ETag.
  expect(asked).toEqual([undefined, '"a"', '"a"'])
})

test.each<[string, RegExp, (request: IncomingMessage, response: ServerResponse) => void]>([
  ['a refusal', /answered 500/, (_, response) => void response.writeHead(500).end('[]')],
  ['what is no list', /expected array/, (_, response) => void response.end('{"version":"1.0.0"}')],
  ['an answer without end', /longer than/, (_, response) => void response.end(`["${'a'.repeat(5 * 1024 * 1024)}"]`)],
  ['a way to elsewhere', /fetch failed/, (_, response) => void response.writeHead(302, { location: 'http://127.0.0.1:9/' }).end()],
])('%s is not a list of releases', async (_, reason, answer) => {
  await expect((await serve(answer)).list()).rejects.toThrow(reason)
})
