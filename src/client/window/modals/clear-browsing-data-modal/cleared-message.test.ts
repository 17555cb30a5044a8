/*
 * Checks the wording of the message for single choices and for all of them together, and that the
 * time range is mentioned only along with history.
 */
import { expect, test } from 'vitest'
import { clearedMessage, type ClearedChoice } from './cleared-message.ts'

/**
 * Each case overrides just what it is about. The range `all` adds no phrase, which is why history
 * alone reads "your history".
 */
const NOTHING: ClearedChoice = { history: false, siteData: false, cache: false, range: 'all' }

test.each<[Partial<ClearedChoice>, string]>([
  [
    { history: true, siteData: true, cache: true, range: 'hour' },
    'Cleared your history from the last hour, cookies, site data, and cached files.',
  ],
  [{ history: true }, 'Cleared your history.'],
  [{ siteData: true }, 'Cleared cookies and site data.'],
  [{ cache: true, range: 'day' }, 'Cleared cached files.'],
])('the person is told what was deleted: %o', (choice, message) => {
  expect(clearedMessage({ ...NOTHING, ...choice })).toBe(message)
})
