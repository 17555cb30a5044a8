import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { once } from 'node:events'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fetchJson } from './fetch-json.ts'

let asked: string[] = []
const server = createServer((incoming, outgoing) => {
  asked.push(`${incoming.url} ${String(incoming.headers['x-api-key'] ?? '-')}`)
  if (incoming.url === '/refused') return outgoing.writeHead(403).end('no')
  if (incoming.url === '/moved') return outgoing.writeHead(301, { location: `http://localhost:${port}/other` }).end()
  outgoing.end(incoming.url === '/page' ? '<html>' : '{"models":[]}')
})
let port = 0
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

test('equal readings share a request and are remembered, per key', async () => {
  expect([await read('/list'), asked]).toEqual([{ models: [] }, ['/list k']])
  expect([await read('/list'), asked]).toEqual([{ models: [] }, []])
  expect([await read('/list', true, 'other'), asked]).toEqual([{ models: [] }, ['/list other']])
  expect([await read('/list', false), asked]).toEqual([{ models: [] }, ['/list k']])
})

test('failures are answers, remembered for a moment', async () => {
  const refused = 'gateway-fetch-error 403 Failed to fetch from http://127.0.0.1:0/refused: 403 Forbidden'
  expect([await read('/refused'), asked]).toEqual([refused, ['/refused k']])
  expect([await read('/refused'), asked]).toEqual([refused, []])
  expect(await read('/page')).toBe('gateway-fetch-error undefined Failed to fetch from http://127.0.0.1:0/page')
})

test('a password in an address is told nobody', async () => {
  const answer = await fetchJson({ url: 'http://me:secret@127.0.0.1:1/v1/models', headers: new Headers() })
  const error = answer.ok ? undefined : answer.error
  expect(`${error?.message}: ${String(error?.cause)}`).toBe(
    'Failed to fetch from http://127.0.0.1:1/v1/models: Error: This connection has no valid base URL',
  )
})

test('a list that moved to another host is read there without the key', async () => {
  expect([await read('/moved'), asked]).toEqual([{ models: [] }, ['/moved k', '/other -']])
})
