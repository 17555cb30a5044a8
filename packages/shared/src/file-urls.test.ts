import { expect, test } from 'vitest'
import { fileUrlOf, hostPathOfFileUrl } from './file-urls.ts'

test.each([
  ['/home/me/C#/why?/100%.md', 'file:///home/me/C%23/why%3F/100%25.md'],
  ['/', 'file:///'],
  ['/a\\b', 'file:///a%5Cb'],
  ['C:\\Work\\a b.pdf', 'file:///C%3A/Work/a%20b.pdf'],
  ['C:\\', 'file:///C%3A'],
  ['\\\\server\\share\\a', 'file://server/share/a'],
])('%s is %s, and back', (path, url) => {
  expect(fileUrlOf(path)).toBe(url)
  expect(hostPathOfFileUrl(url)).toBe(path)
})

// `%ZZ` makes `decodeURIComponent` throw, which yields undefined, as does an address without the
// `file:` scheme.
test.each([
  ['file:///C:/x', 'C:\\x'],
  ['file://localhost/a', '/a'],
  ['file:///a%ZZ', undefined],
  ['https://x.test/a', undefined],
  ['', undefined],
])('%s leads to %s', (url, path) => {
  expect(hostPathOfFileUrl(url)).toBe(path)
})
