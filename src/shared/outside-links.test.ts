import { expect, test } from 'vitest'
import { asksOfOutsideLink, outsideLinkOf } from './outside-links.ts'

/**
 * The leading `%20` is trimmed before the length is measured, so `count` alone decides: 2001 is
 * one over the limit.
 */
const words = (count: number) => `tesselwick://new?text=%20${'a'.repeat(count)}`

// A page link with a bare `?` is refused even though its query is empty. A project name that
// doesn't fit is only dropped, and the words are kept.
test.each([
  ['tesselwick://app/mail', { kind: 'screen', href: '/apps/mail' }],
  ['tesselwick://file/~/a.html', { kind: 'file', path: '~/a.html' }],
  ['tesselwick://files?path=%7E/a%23b&path=/c', { kind: 'files', paths: ['~/a#b', '/c'], notOpened: 0 }],
  ['tesselwick://PAGE/my-page/tok_1', { kind: 'page', id: 'my-page', token: 'tok_1' }],
  ['tesselwick://page/my-page', { kind: 'page', id: 'my-page' }],
  ['tesselwick://page/my-page?', undefined],
  ['tesselwick://page/my-page/a/b', undefined],
  ['tesselwick://page/my.page', undefined],
  ['tesselwick://page/my-page/b%20d', undefined],
  ['tesselwick://new/?text=a%E2%80%AEb%F3%A0%81%81%0A%F0%9F%91%A9%E2%80%8D%F0%9F%91%A7&project=p%2Fq', { kind: 'new', words: 'ab\n👩‍👧' }],
  ['tesselwick://new?text=a&project=p', { kind: 'new', words: 'a', project: 'p' }],
  ['tesselwick://new/x?text=a', undefined],
  [words(2001), undefined],
  ['tesselwick://unknown/a', undefined],
  ['javascript:alert(1)', undefined],
  ['https://new?text=a', undefined],
])('%s names %o', (text, link) => {
  expect(outsideLinkOf(text)).toEqual(link)
})

test('a link with many files requests each one once and says how many were left out', async () => {
  // These are 22 paths, of which the first 20 are checked. The first two lead to the same file and
  // `../b` is refused, which leaves 18 requests, plus one that reports the 2 left out.
  const paths = ['~/a', '/home/me/a', '../b', ...Array.from({ length: 19 }, (_, index) => `/f${index}`)]
  const asks = await asksOfOutsideLink(`tesselwick://files?${new URLSearchParams(paths.map((path) => ['path', path]))}`, {
    askOfPath: async (path) => (path.startsWith('..') ? undefined : { type: 'openFile', hostPath: path.replace('~', '/home/me') }),
    askOfPage: async () => ({ type: 'linkNotOpened' }),
  })
  expect(asks).toHaveLength(19)
  expect(asks[0]).toEqual({ type: 'openFile', hostPath: '/home/me/a' })
  expect(asks.at(-1)).toEqual({ type: 'notOpened', count: 2 })
})
