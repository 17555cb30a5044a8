import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { once } from 'node:events'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { fetchJson } from './fetch-json.ts'

let asked: string[] = []
const server = createServer((incoming, outgoing) => {
  asked.push(`${incoming.url} ${String(incoming.headers['x-api-key'] ?? '-')}`)
  if (incoming.url?.startsWith('/refused')) return outgoing.writeHead(403).end('no')
  if (incoming.url === '/moved') return outgoing.writeHead(301, { location: movedTo || `http://localhost:${port}/other` }).end()
  outgoing.end(incoming.url === '/page' ? '<html>' : '{"models":[]}')
})
let port = 0
let movedTo = ''
beforeAll(async () => {
  await once(server.listen(0), 'listening')
  port = (server.address() as AddressInfo).port
})
afterAll(() => void server.close())

const read = async (path: string, cache?: boolean, key = 'k') => {
  asked = []
  const readings = [1, 2].map(() =>
    fetchJson({ url: `http://127.0.0.1:${port}${path}`, headers: new Headers({ 'x-api-key': key }), cache }),
  )
  const [answer] = await Promise.all(readings)
  return answer.ok ? answer.value : `${answer.error.type} ${answer.error.status} ${answer.error.message.replace(String(port), '0')}`
}

test('identical requests at the same time are sent once, and answers are cached for each key', async () => {
  expect([await read('/list'), asked]).toEqual([{ models: [] }, ['/list k']])
  expect([await read('/list'), asked]).toEqual([{ models: [] }, []])
  expect([await read('/list', true, 'other'), asked]).toEqual([{ models: [] }, ['/list other']])
  expect([await read('/list', false), asked]).toEqual([{ models: [] }, ['/list k']])
})

test('failures are returned, and cached for a moment', async () => {
  const refused = 'gateway-fetch-error 403 Failed to fetch from http://127.0.0.1:0/refused: 403 Forbidden'
  expect([await read('/refused'), asked]).toEqual([refused, ['/refused k']])
  expect([await read('/refused'), asked]).toEqual([refused, []])
  expect(await read('/page')).toBe('gateway-fetch-error undefined Failed to fetch from http://127.0.0.1:0/page')
})

test('a cached failure expires in time, even if the clock was set back', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  await read('/refused/once')
  vi.setSystemTime(Date.now() - 86_400_000)
  vi.advanceTimersByTime(11_000)
  await read('/refused/once')
  expect(asked).toHaveLength(1)
})

test.each(['http://me:secret@127.0.0.1:1/v1', 'http://secret@127.0.0.1:1/v1', 'http:/me:secret@127.0.0.1:1/v1', 'me:secret@127.0.0.1/v1'])(
  'credentials in the address %s are never shown',
  async (base) => {
    const answer = await fetchJson({ url: `${base}/models`, headers: new Headers() })
    const error = answer.ok ? undefined : answer.error
    expect(`${error?.message}: ${String(error?.cause)}`).toMatch(
      /^Failed to fetch from .*127\.0\.0\.1(?::1)?\/v1\/models: Error: This connection has no valid base URL$/,
    )
    expect(error?.message).not.toContain('secret')
  },
)

test('a key in an address’s query is never shown', async () => {
  const answer = await fetchJson({ url: `http://127.0.0.1:${port}/refused?key=secret/models`, headers: new Headers() })
  expect(answer.ok || answer.error.message).not.toContain('secret')
})

test('a list that moved to another host is read there without the key', async () => {
  expect([await read('/moved'), asked]).toEqual([{ models: [] }, ['/moved k', '/other -']])
})

test.each(['http://me:secret@localhost/other', 'data:application/json,{}', 'ftp://localhost/other'])(
  'a list that moved to %s is not read there',
  async (location) => {
    movedTo = location
    const answer = await fetchJson({ url: `http://127.0.0.1:${port}/moved`, headers: new Headers(), cache: false })
    const cause = answer.ok ? 'read' : String(answer.error.cause)
    expect(cause).toContain('sent the request on to')
    expect(cause).not.toContain('secret')
  },
)
