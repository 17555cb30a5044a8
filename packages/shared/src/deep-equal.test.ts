/*
 * Checks `deepEqual` on pairs of plain data, each in both orders.
 */
import { expect, test } from 'vitest'
import { deepEqual } from './deep-equal.ts'

/**
 * Built in a loop, since recursion to 200,000 levels would overflow the stack: `nested(2)` is
 * `[[1]]`.
 */
const nested = (depth: number) => {
  let value: unknown = 1
  for (let at = 0; at < depth; at++) value = [value]
  return value
}

test.each([
  [true, { a: [1, { at: new Date(5) }] }, { a: [1, { at: new Date(5) }] }],
  [false, { at: new Date(5) }, { at: new Date(6) }],
  [true, { a: 1, b: undefined }, { a: 1 }],
  [false, { a: undefined }, { b: 1 }],
  [false, { a: 1 }, { a: 1, b: 2 }],
  [false, {}, { toString: 1 }],
  [false, { constructor: Object }, {}],
  [false, [1], { 0: 1 }],
  [false, [1, 2], [1]],
  [false, null, {}],
  [true, Number.NaN, Number.NaN],
  [true, nested(200_000), nested(200_000)],
])('answers %s', (equal, one, other) => {
  expect(deepEqual(one, other)).toBe(equal)
  // Extra fields of the second value are found by a separate step, so the order matters.
  expect(deepEqual(other, one)).toBe(equal)
})
