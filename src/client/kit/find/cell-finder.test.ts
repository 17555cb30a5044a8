/*
 * Checks which cell texts a typed number or word finds: each row pairs cells that must match with
 * near misses that must not.
 */
import { expect, test } from 'vitest'
import { cellFinder } from './cell-finder.ts'

test.each([
  ['1250', ['1250', '1.250,00', '1,250.00', '€ 1’250', '1\u{202F}250', '-21.250'], ['125,0', '12.50', '1.2500', '12 50']],
  ['1234567,5', ['1.234.567,50'], ['1.234.567.50']],
  ['125', ['1.250,00', '125'], ['1,25', '12,5']],
  ['1.250', ['1.250,00'], ['1250', '1,250']],
  ['a(b', ['A(B)'], ['ab']],
  ["muller's", ['Müller’s'], ['Mullers']],
])('%s is found in %j, and not in %j', (words, held, others) => {
  const holds = cellFinder(words)
  // Both filters keep the texts that went wrong, so a failure shows them.
  expect([held.filter((text) => !holds(text)), others.filter(holds)]).toEqual([[], []])
})
