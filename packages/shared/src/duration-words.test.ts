/*
 * Checks both wordings of a duration where rounding changes them.
 */
import { expect, test } from 'vitest'
import { longDuration, shortDuration } from './duration-words.ts'

// The unit is chosen before rounding, so 59,600 ms gives 60 seconds, not 1 minute.
test.each([
  [250, '250ms', '250 ms'],
  [1400, '1s', '1 second'],
  [59_600, '60s', '60 seconds'],
  [89_000, '1m', '1 minute'],
  [90_000, '2m', '2 minutes'],
  [7_200_000, '2h', '2 hours'],
  [86_400_000, '1d', '1 day'],
])('%i ms is %s, in words %s', (ms, short, long) => expect([shortDuration(ms), longDuration(ms)]).toEqual([short, long]))
