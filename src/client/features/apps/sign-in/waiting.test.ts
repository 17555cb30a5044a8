/*
 * Checks settledSignIns against one sign-in for mail that began at updatedAt 5 as turn 2. Each row
 * gives the app's later status and the expected result: an empty list while the sign-in still
 * waits, true once connected, false once it ended without a connection.
 */
import { expect, test } from 'vitest'
import type { ListedApp, ListedConnection } from '../../../../shared/apps/listed-app.ts'
import { settledSignIns } from './waiting.ts'

const begun = { mail: { from: 5, inChat: false, state: 'one', turn: 2, where: 'tab' as const } }

/**
 * A row without signInTurn gets 2, the turn of the waiting sign-in, so the check for a newer turn
 * doesn't apply to it.
 */
type Case = Pick<ListedConnection, 'ended' | 'status' | 'updatedAt'> & { ends: boolean[]; signInTurn?: number }

test.each<Case>([
  { status: 'connected', updatedAt: 5, ends: [true] },
  { status: 'failed', updatedAt: 5, ends: [] },
  { status: 'failed', updatedAt: 6, ends: [false] },
  { status: 'declined', updatedAt: 6, ends: [false] },
  { status: 'needs-sign-in', updatedAt: 6, ends: [] },
  { status: 'needs-sign-in', updatedAt: 6, ended: 'expired', ends: [false] },
  // Until the list knows this sign-in, its values belong to an earlier one.
  { status: 'needs-sign-in', updatedAt: 5, signInTurn: 1, ends: [] },
  { status: 'needs-sign-in', updatedAt: 5, signInTurn: 3, ends: [false] },
  { status: 'connected', updatedAt: 6, signInTurn: 3, ends: [true] },
])('a sign-in whose app is $status at $updatedAt has ended: $ends', ({ ends, signInTurn = 2, status, ...of }) => {
  const connection: ListedConnection = { status, ...of }
  const app = { slug: 'mail', signInTurn, status, connection } as ListedApp
  // No sign-in waits under the slug of the second app, so it must add nothing, whatever its
  // status.
  expect(settledSignIns(begun, [app, { ...app, slug: 'other' }]).map(({ isConnected }) => isConnected)).toEqual(ends)
})
