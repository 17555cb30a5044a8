/*
 * Checks how arbitrary thrown values are reduced to what a card can show, including values that
 * are no errors or that throw when read.
 */
import { expect, test } from 'vitest'
import { extractErrorInfo, formatCause, normalizeErrors } from './error-info.ts'

/**
 * Must match the text in `error-info.ts` word for word, because that constant isn't exported.
 */
const UNKNOWN = 'An unexpected error occurred. Please try again.'

test.each([
  ['a text', 'It broke', { message: 'It broke' }],
  ['an object', { code: 'E1', message: 5 }, { message: UNKNOWN, code: 'E1' }],
  ['nothing', undefined, { message: UNKNOWN }],
  ['an error without a stack', Object.assign(new Error('no', { cause: 'why' }), { stack: '', code: 7 }), { message: 'no', cause: 'why' }],
  [
    'an object that cannot be read',
    Object.defineProperty({}, 'code', {
      // Reading `code` must not throw a second error while the first is being shown.
      get() {
        throw new Error('never')
      },
    }),
    { message: UNKNOWN },
  ],
])('%s is shown as far as it is informative', (_what, thrown, shown) => {
  // The comparison fails on extra properties with a value, so it also proves that the numeric code
  // 7 and the empty stack are dropped.
  expect(extractErrorInfo(thrown)).toEqual(shown)
})

test('a thrown list is shown by its entries, and a cause is described', () => {
  expect(normalizeErrors(['a', null, 'b'])).toEqual(['a', 'b'])
  // JSON can't express an object that contains itself, so this takes the path that gives `[object
  // Object]`.
  const loop: Record<string, unknown> = {}
  loop.self = loop
  expect([new Error('x'), 'y', { z: 1 }, loop].map(formatCause)).toEqual(['x', 'y', '{"z":1}', '[object Object]'])
})
