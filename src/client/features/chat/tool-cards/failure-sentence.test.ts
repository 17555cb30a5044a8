/*
 * Runs two tables of cases. One maps raw error texts to the sentence that a person sees, and the
 * other maps an app and what is known about it to a status and a line. Neither needs a rendered
 * card.
 */
import { expect, test } from 'vitest'
import { connectLine, connectStatus, type ConnectRow } from './cards/connect-app-status.ts'
import { failureSentence } from './failure-sentence.ts'

// "XENOENTS" must miss, because the pattern wants ENOENT as a whole word. "permission denied, then
// timed out" fits two patterns, and the permission one comes first in the list. The first case
// contains ENOENT too, but its opening words make failureSentence return it unchanged.
test.each([
  ['This action was refused: ENOENT', 'This action was refused: ENOENT'],
  ['open: ENOENT', 'That file isn’t there anymore.'],
  ['NO SUCH FILE or directory', 'That file isn’t there anymore.'],
  ['XENOENTS', 'This step didn’t work.'],
  ['EPERM: operation not permitted', 'Tesselwick doesn’t have permission to do this.'],
  ['permission denied, then timed out', 'Tesselwick doesn’t have permission to do this.'],
  ['The request Timed Out', 'This took too long, so it was stopped.'],
  [undefined, 'This step didn’t work.'],
])('a call that failed with "%s"', (errorText, sentence) => expect(failureSentence({ errorText })).toBe(sentence))

const row: ConnectRow = { slug: 'mail', name: 'Mail', kind: 'sign-in' }
const waiting = new Set(['mail'])
// The cases with `waiting` show its limits: it overrides 'failed', but neither 'connected' nor a
// missing app list. The expired sign-in has kind 'none', so it also checks that the timeout is
// told before the sentence about needing no sign-in.
test.each([
  ['before the apps are read', row, { waiting }, 'open', undefined],
  ['an app that is gone', row, { apps: [] }, 'removed', 'This app was removed.'],
  ['a sign-in under way', row, { apps: [{ slug: 'mail', status: 'failed' }], waiting }, 'waiting', undefined],
  ['a sign-in that just arrived', row, { apps: [{ slug: 'mail', status: 'connected' }], waiting }, 'connected', 'Connected'],
  [
    'an account that the agent named',
    row,
    { apps: [{ slug: 'mail', status: 'connected', account: 'Ada' }] },
    'connected',
    'Connected as Ada',
  ],
  [
    'an account that is refused',
    row,
    { apps: [{ slug: 'mail', status: 'failed', connection: { ended: 'refused' } }] },
    'refused',
    'Mail won’t let this account connect directly.',
  ],
  [
    'an app without a sign-in',
    { ...row, kind: 'none' },
    { apps: [{ slug: 'mail', status: 'new' }] },
    'open',
    'This app doesn’t need a sign-in. Tesselwick is testing the connection.',
  ],
  [
    'a sign-in that ran out',
    { ...row, kind: 'none' },
    { apps: [{ slug: 'mail', status: 'new', connection: { ended: 'expired' } }] },
    'open',
    'That sign-in timed out.',
  ],
] as const)('%s', (_, asked, known, status, line) => {
  // Compares both results as one pair, so a failing case shows the status and the line together.
  expect([connectStatus(asked, known), connectLine(asked, known)]).toEqual([status, line])
})
