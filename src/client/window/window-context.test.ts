/*
 * Checks which wishes about a new tab or window are passed on with a request to open something,
 * and when a lost sign-in counts as news.
 */
import { expect, test } from 'vitest'
import { appsSignedOutSince } from '../features/apps/apps-rail-mark.ts'
import { asksOwnPlace, ownPlaceOf } from '../common/tabs/context.ts'

// A new window wins over a new tab, and show is dropped. Neither group nor ownTab asks for a
// place.
test.each([
  [{}, undefined],
  [{ group: 'g', ownTab: true }, undefined],
  [
    { newTab: true, behind: true, show: true },
    { newTab: true, behind: true },
  ],
  [{ newTab: true, newWindow: true }, { newWindow: true }],
])('for a request to open %j, its surface passes on %j', (options, passed) => {
  expect(ownPlaceOf(options)).toEqual(passed)
  expect(asksOwnPlace(options)).toBe(passed !== undefined)
})

// The time compared with is 5: a change at 9 is news, one at exactly 5 is not.
test.each([
  ['that lost its sign-in', { status: 'needs-sign-in', connectedAt: 1, updatedAt: 9 }, true],
  ['that lost it before', { status: 'needs-sign-in', connectedAt: 1, updatedAt: 5 }, false],
  ['that was never connected', { status: 'needs-sign-in', updatedAt: 9 }, false],
  ['that is connected', { status: 'connected', connectedAt: 1, updatedAt: 9 }, false],
])('an app %s is news: %3$s', (_which, connection, isNews) => {
  expect(appsSignedOutSince([{}, { connection }], 5)).toBe(isNews)
})
