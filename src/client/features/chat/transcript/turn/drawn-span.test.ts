import { expect, test } from 'vitest'
import { nextSpan } from './drawn-span.ts'

/** Turns of 100 px in a view of 500 px that begins at the turn `at`. */
const next = (count: number, [from, to]: number[], at: number) => {
  const heights = Array.from({ length: count }, () => 100)
  const span = nextSpan({ from, to }, heights, { top: at * 100, bottom: at * 100 + 500 })
  return [span.from, span.to]
}

test.each([
  ['what is near comes little by little', 1000, [500, 505], 500, [498, 507]],
  ['what is seen comes at once', 1000, [500, 505], 496, [496, 507]],
  ['nothing changes once all that is near is drawn', 1000, [485, 520], 500, [485, 520]],
  ['what is furthest goes as the reader goes on', 1000, [485, 521], 497, [483, 519]],
  ['a leap draws nothing in between', 1000, [990, 1000], 20, [20, 25]],
  ['a view above the first turn has that one', 1000, [990, 1000], -20, [0, 1]],
  ['a view below the last turn has that one', 1000, [0, 10], 2000, [999, 1000]],
  ['a short transcript becomes whole', 30, [2, 30], 25, [0, 30]],
])('%s', (_, count, drawn, at, wanted) => {
  expect(next(count, drawn, at)).toEqual(wanted)
})
