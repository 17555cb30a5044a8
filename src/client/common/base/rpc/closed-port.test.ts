/*
 * Checks when a closed port reloads the window and when it stays, with a fixed clock and a map as
 * session storage.
 */
import { expect, test } from 'vitest'
import { answerClosedPort, CLOSED_PORT_TO_REPORT_KEY, RELOADED_FOR_PORT_KEY } from './closed-port.ts'

// From 0 up to and including 60,000 ms after the last reload, the window stays. No stored time
// counts as 0, which gives 1,000,000 ms. A clock set back gives -3,600,000, and `soon` gives NaN,
// which fails both comparisons.
test.each([
  ['the first time', null, 'reloads'],
  ['59 seconds after a reload', 1_000_000 - 59_000, 'stays'],
  ['exactly a minute after', 1_000_000 - 60_000, 'stays'],
  ['61 seconds after', 1_000_000 - 61_000, 'reloads'],
  ['after the clock was set back', 1_000_000 + 3_600_000, 'reloads'],
  ['after something that is no time', 'soon', 'reloads'],
])('a port that closes %s: the window %3$s', (_when, reloadedAt, does) => {
  const stored = new Map<string, string>(reloadedAt === null ? [] : [[RELOADED_FOR_PORT_KEY, String(reloadedAt)]])
  const did: string[] = []
  answerClosedPort({
    storage: { getItem: (key) => stored.get(key) ?? null, setItem: (key, value) => void stored.set(key, value) },
    now: () => 1_000_000,
    reload: () => did.push('reloads'),
    stay: () => did.push('stays'),
  })
  expect(did).toEqual([does])
  expect(stored.get(CLOSED_PORT_TO_REPORT_KEY)).toBe(does === 'reloads' ? '1' : undefined)
})
