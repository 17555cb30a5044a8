/*
 * Checks pattern matching against a table in which each row holds a pattern, an address and the
 * expected result, and runs as a test of its own.
 */
import { expect, test } from 'vitest'
import { matchesPattern } from './match-pattern.ts'

const ADDRESS = 'https://www.a.test/notes/1?draft=2#end'

// The query counts but the fragment doesn't: `*draft=2` matches although `#end` follows, while
// `*draft` fails because `=2` is left over. `*.a.test` covers `a.test` itself, but not `ba.test`.
test.for([
  ['<all_urls>', ADDRESS, true],
  ['<all_urls>', 'file:///home/a.html', true],
  ['<all_urls>', 'chrome://settings', false],
  ['<all_urls>', 'no address', false],
  ['*://*/*', ADDRESS, true],
  ['*://*/*', 'file:///home/a.html', false],
  ['file:///*', 'file:///home/a.html', false],
  ['HTTPS://www.A.test/notes/*', ADDRESS, true],
  ['http://www.a.test/*', ADDRESS, false],
  ['https://a.test/*', ADDRESS, false],
  ['https://*.a.test/*', ADDRESS, true],
  ['https://*.a.test/*', 'https://a.test/', true],
  ['https://*.a.test/*', 'https://ba.test/', false],
  ['https://www.a.test/*draft=2', ADDRESS, true],
  ['https://www.a.test/*/1*draft', ADDRESS, false],
  ['https://www.a.test/notes/1', ADDRESS, false],
  ['https://www.a.test:8080/*', ADDRESS, false],
  ['https://www.a.test:443/*', ADDRESS, true],
  ['*://www.a.test:*/*', 'http://www.a.test:8080/', true],
  ['https://www.a.test', ADDRESS, false],
] as const)('%s and %s: %s', ([pattern, address, matches]) => {
  expect(matchesPattern(address, pattern)).toBe(matches)
})
