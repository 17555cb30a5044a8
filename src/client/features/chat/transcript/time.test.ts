/*
 * Compares three duration formats on tables that map milliseconds to the expected text. They
 * include values just below a rounding step and, for the clock, a negative time.
 */
import { expect, test } from 'vitest'
import { formatDuration } from '../../../kit/tools/format-time.ts'
import { formatClock, formatSpan } from './time.ts'

const [SECOND, MINUTE, HOUR] = [1000, 60_000, 3_600_000]

test.each([
  [formatClock, { [8 * SECOND]: '0:08', [82 * SECOND]: '1:22', [HOUR + 125 * SECOND]: '1:02:05', 999: '0:00', [-5 * SECOND]: '0:00' }],
  [
    formatSpan,
    {
      500: '0s',
      [12 * SECOND]: '12s',
      [72 * SECOND]: '1 min 12s',
      [MINUTE]: '1 min 0s',
      [64 * MINUTE]: '1 hr 4 min',
      [HOUR]: '1 hr 0 min',
    },
  ],
  [formatDuration, { 450: '450ms', 499: '499ms', 500: '1s', 59_499: '59s', 59_500: '1m', [125 * SECOND]: '2m 5s', [2 * HOUR]: '120m' }],
])('%o', (format, cases) => {
  // Object keys are strings, so each is turned back into a number before it is formatted.
  expect(Object.fromEntries(Object.keys(cases).map((ms) => [ms, format(Number(ms))]))).toEqual(cases)
})
