/*
 * Checks when `settledSignIns` counts a waiting sign-in as over, and whether it then reports
 * success.
 */
import { expect, test } from 'vitest'
import type { ListedApp, ListedConnection } from '../../../../../shared/apps/listed-app.ts'
import { settledSignIns } from './waiting.ts'

/**
 * `from: 5` is the mark that each row's `updatedAt` is measured against.
 */
const begun = { mail: { from: 5, inChat: false, state: 'one', where: 'tab' as const } }

// `connected` ends the wait even at 5, but a failure at 5 is the old one and ends nothing; at 6 it
// is new.
test.each([
  { status: 'connected', updatedAt: 5, ends: [true] },
  { status: 'failed', updatedAt: 5, ends: [] },
  { status: 'failed', updatedAt: 6, ends: [false] },
  { status: 'declined', updatedAt: 6, ends: [false] },
  { status: 'needs-sign-in', updatedAt: 6, ends: [] },
  { status: 'needs-sign-in', updatedAt: 6, ended: 'expired', ends: [false] },
] as const)('a sign-in whose app is $status at $updatedAt is over: $ends', ({ ends, status, ...of }) => {
  const connection: ListedConnection = { status, ...of }
  const app = { slug: 'mail', status, connection } as ListedApp
  // The second app has no waiting entry, so it must add nothing to the result.
  expect(settledSignIns(begun, [app, { ...app, slug: 'other' }]).map(({ isConnected }) => isConnected)).toEqual(ends)
})
