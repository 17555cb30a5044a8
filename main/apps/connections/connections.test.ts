import { describe, expect, test } from 'vitest'
import type { AppManifest } from '../../../src/shared/apps/manifest.ts'
import { applyAuth, credentialOrigin, unsendableCredential } from './credentials.ts'
import { parseAuth } from './parse-auth.ts'
import { redactCredential, withoutHalfKey } from './redaction.ts'
import { buildAppUrl, readBodyCapped } from './request-url.ts'

const api = (url: string): AppManifest => ({ type: 'api', url, auth: { kind: 'bearer' }, test: { path: '/', method: 'GET' } })

describe('an address for a request', () => {
  const of = (base: string, path: string, params?: Record<string, string>) => {
    const made = buildAppUrl(base, path, params)
    return made.ok ? made.value.href : made.error.message
  }
  test.each([
    ['https://a.test/rest/', 'items?limit=5&tag=a&tag=b', { limit: '10' }, 'https://a.test/rest/items?limit=10&tag=a&tag=b'],
    ['https://a.test/rest', '', undefined, 'https://a.test/rest/'],
    ['https://a.test', '../x', undefined, 'https://a.test/x'],
    ['https://a.test/rest?own=1#x', '/a#b', undefined, 'https://a.test/rest/a%23b'],
  ])('%s with %s', (base, path, params, whole) => expect(of(base, path, params)).toBe(whole))
  test.each(['../admin', '%2e%2e/admin', '..\\admin', '/../restful'])('%s leaves the base address and is refused', (path) =>
    expect(of('https://a.test/rest/', path)).toContain('escapes the app\'s base path "/rest/"'),
  )
  test.each(['HTTPS://b.test', 'mailto:a@b.test', '//b.test/x'])('%s is not a path', (path) =>
    expect(of('https://a.test/rest/', path)).toContain('must be relative'),
  )
})

test('a key is removed from an answer, in every form in which a server may return it', () => {
  const key = 'a+b/c "d"é'
  const basic = { kind: 'basic', user: 'ann' } as const
  const headers = new Headers()
  applyAuth(basic, key, headers, new URL('https://a.test'))
  const echoes = [
    key,
    encodeURIComponent(key),
    encodeURIComponent(key).replaceAll(/%../g, (code) => code.toLowerCase()),
    new URLSearchParams({ key }).toString(),
    JSON.stringify({ [key]: 1 }),
    JSON.stringify(JSON.stringify({ key })),
    JSON.stringify(key)
      .replaceAll('/', String.raw`\/`)
      .replaceAll('+', String.raw`\u002B`),
    encodeURIComponent(encodeURIComponent(key)).replaceAll('%252F', '/'),
    key.replaceAll('"', '&quot;').replaceAll('+', '&#43;'),
    Buffer.from(key).toString('base64url'),
    Buffer.from(`Bearer ${key}, sent`).toString('base64'),
    headers.get('authorization')!,
  ]
  const left = redactCredential(echoes.join('\n'), key, basic)
  expect(left.split('[key removed by Tesselwick]')).toHaveLength(echoes.length + 1)
  expect(left).not.toMatch(/a\+b|%2[Bb]|d.?"|YS/)
  expect(withoutHalfKey(`{"key":"${'k'.repeat(30)}`)).toBe('{"key":"')
})

test('a short key is only removed where it stands as a word of its own, in its own case', () => {
  const hidden = (text: string, key = 'sommer') => redactCredential(text, key).replaceAll('[key removed by Tesselwick]', '*')
  for (const text of ['Sommerfest', 'sommerfest', 'Im Sommer', 'presommer', btoa('das sommerfest'), 'sommer_fest'])
    expect(hidden(text)).toBe(text)
  for (const text of ['you sent sommer.', '"sommer"', 'key=sommer&a=1', 'key%3Dsommer', String.raw`sent:\nsommer`, btoa('sommer')])
    expect(hidden(text)).toContain('*')
  expect(hidden('id%2Ff', 'd/f')).toBe('id%2Ff')
  expect(hidden('d%2ff d%2Ff d/f', 'd/f')).toBe('* * *')
})

test('a key is only sent to one place, whatever version of a package runs', () => {
  const local = (runtime: 'node' | 'python', name: string) =>
    credentialOrigin({ type: 'mcp-local', runtime, package: name, auth: { kind: 'none' } })
  expect(['@a/b@1.2', '@a/b'].map((name) => local('node', name))).toEqual(['node-package:@a/b', 'node-package:@a/b'])
  expect(['a[x]==1.2', 'a@1', 'a'].map((name) => local('python', name))).toEqual(Array(3).fill('python-package:a'))
  expect(credentialOrigin(api('https://a.test:8443/x'))).toBe('https://a.test:8443')
})

test('a key with a character that headers cannot contain is refused before it is saved', () => {
  const inQuery: AppManifest = {
    type: 'api',
    url: 'https://a.test',
    auth: { kind: 'query', param: 'key' },
    test: { path: '/', method: 'GET' },
  }
  expect(unsendableCredential(api('https://a.test'), 'key\u200b')).toContain('can’t be sent')
  expect(unsendableCredential(api('https://a.test'), 'kéy')).toBeUndefined()
  expect(unsendableCredential(inQuery, 'key\u200b')).toBeUndefined()
})

test.each([
  ['api', ' ', { kind: 'bearer' }],
  ['mcp', undefined, { kind: 'oauth' }],
  ['api', 'basic: ann ', { kind: 'basic', user: 'ann' }],
  ['mcp', 'header: X-Key', { kind: 'header', header: 'X-Key' }],
  ['mcp-local', 'env: TOKEN', { kind: 'env', envVar: 'TOKEN' }],
] as const)('--auth for an app of the type %s: %j', (type, given, auth) => expect(parseAuth(given, type)).toEqual(auth))

test.each([
  ['api', 'basic:', 'query:<param>, or none (got "basic:")'],
  ['api', 'env:TOKEN', '--auth takes oauth (only'],
  ['mcp', 'query:key', 'cannot take its key in the query string'],
  ['mcp-local', 'bearer', 'a local server takes none'],
] as const)('--auth for an app of the type %s is refused: %j', (type, given, why) => expect(() => parseAuth(given, type)).toThrow(why))

test('an answer ends at the size limit, without waiting for the rest', async () => {
  let isCancelled = false
  const endless = new ReadableStream({
    pull: (stream) => stream.enqueue(new TextEncoder().encode('äbc')),
    cancel: () => void (isCancelled = true),
  })
  expect(await readBodyCapped(new Response(endless), 5)).toEqual({ bodyText: 'äbc\uFFFD', truncated: true })
  expect(isCancelled).toBe(true)
  expect(await readBodyCapped(new Response('abcde'), 5)).toEqual({ bodyText: 'abcde', truncated: false })
})
