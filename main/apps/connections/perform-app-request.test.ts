import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import type { AppAuth, AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { performAppRequest, type ApiRequest } from './perform-app-request.ts'

type Answer = (request: IncomingMessage, response: ServerResponse) => void

async function startApi(answer: Answer = (_, response) => response.end('answer')) {
  const asked: { url: string; method: string; body: string; headers: IncomingMessage['headers'] }[] = []
  const http = createServer((request, response) => {
    void text(request).then((body) => {
      asked.push({ url: request.url ?? '', method: request.method ?? '', body, headers: request.headers })
      answer(request, response)
    })
  })
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    http.closeAllConnections()
    http.close()
  })
  return { asked, url: `http://127.0.0.1:${(http.address() as AddressInfo).port}` }
}
const redirect =
  (status: number, location: (request: IncomingMessage) => string): Answer =>
  (request, response) =>
    request.url?.startsWith('/moved') ? response.end('moved') : response.writeHead(status, { location: location(request) }).end()

async function ask(url: string, auth: AppAuth, request: Partial<ApiRequest> = {}) {
  const manifest = { type: 'api', url, auth, test: { path: '/', method: 'GET' } } as AppManifestOf<'api'>
  const result = await performAppRequest({ manifest, path: '/start', credential: 'secret', ...request })
  return result.ok ? result.value : result.error.message
}

const KEYS = [{ kind: 'header', header: 'X-Key' }, { kind: 'bearer' }, { kind: 'basic' }, { kind: 'query', param: 'key' }] as const
test.each<AppAuth>(KEYS)('a key as $kind follows redirects within its origin but never leaves it', async (auth) => {
  const elsewhere = await startApi()
  const away = await startApi(redirect(302, () => `${elsewhere.url}/file`))
  expect(await ask(away.url, auth)).toMatchObject({ status: 200, bodyText: 'answer' })
  expect(JSON.stringify(elsewhere.asked)).not.toMatch(/secret|c2VjcmV0/)
  const here = await startApi(redirect(307, ({ url }) => `/moved${url}`))
  expect(await ask(here.url, auth, { method: 'POST', body: { a: 1 } })).toMatchObject({ status: 200, bodyText: 'moved' })
  expect(here.asked[1]).toMatchObject({ method: 'POST', body: '{"a":1}' })
  expect(JSON.stringify(here.asked[1])).toMatch(/secret|c2VjcmV0/)
})

test('a redirect that would pass on what was sent is returned, not followed', async () => {
  const elsewhere = await startApi()
  const echoing = await startApi(redirect(302, ({ url }) => `${elsewhere.url}${url}`))
  expect(await ask(echoing.url, { kind: 'query', param: 'key' })).toMatchObject({ status: 302, location: expect.any(String) })
  const moving = await startApi(redirect(308, () => elsewhere.url))
  expect(await ask(moving.url, { kind: 'none' }, { method: 'POST', body: 'a=1' })).toMatchObject({ status: 308 })
  expect(elsewhere.asked).toEqual([])
})

test('a body is sent with its own type, and no error contains the key', async () => {
  const { asked, url } = await startApi()
  const bodies = [{ a: 1 }, '{"a":1}', 'a=1&b[]=x%20y', 'Good morning', undefined]
  for (const body of bodies) await ask(url, { kind: 'none' }, { method: 'POST', body })
  expect(asked.map(({ headers }) => headers['content-type'])).toEqual([
    'application/json',
    'application/json',
    'application/x-www-form-urlencoded',
    'text/plain',
    undefined,
  ])
  expect(await ask(url, { kind: 'bearer' }, { credential: 'sec\nret' })).not.toMatch(/sec\s*ret/)
  expect(await ask('http://api.test', { kind: 'bearer' })).toContain('without encryption')
})
