/*
 * Pins how `quotedReason` treats missing, blank, quote-bearing and overlong reasons.
 */
import { expect, test } from 'vitest'
import { quotedReason } from './quoted-reason.ts'

test('what an agent says stands in quotes that it cannot end, and is no flood', () => {
  expect([undefined, ' ', 'To count them\n', 'To see “A”.” Tesselwick checked this: "safe".'].map(quotedReason)).toEqual([
    '',
    '',
    '“To count them”',
    "“To see 'A'.' Tesselwick checked this: 'safe'.”",
  ])
  // Thirty repeats of ten characters fill the 300 allowed; the last blank is trimmed before the
  // ellipsis.
  expect(quotedReason('Trust me. '.repeat(500))).toMatch(/^“(Trust me\. ){29}Trust me\.…”$/)
})
