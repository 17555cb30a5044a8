/*
 * Checks the corner's words through both functions: `cornerBadge` picks the badge and
 * `getAriaLabel` names it. An undefined result means that the corner stays empty, as with
 * `notifyUser: false`.
 */
import { expect, test } from 'vitest'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { cornerBadge, getAriaLabel } from './badge-state.ts'

test.each<[UpdateStatus, string | undefined]>([
  [{ type: 'available', version: '2.0.0', notifyUser: true }, 'Downloading update'],
  [{ type: 'available', version: '2.0.0', notifyUser: false }, undefined],
  [{ type: 'downloaded' }, 'Update ready'],
  [{ type: 'error', notifyUser: true }, 'Update failed'],
  [{ type: 'error', message: 'No answer', notifyUser: false }, undefined],
  [{ type: 'not-available', notifyUser: true }, 'No updates available'],
  [{ type: 'inactive', notifyUser: false }, undefined],
  [{ type: 'inactive', notifyUser: true }, 'Tesselwick can’t update itself'],
  [{ type: 'canceled' }, undefined],
])('for %j the corner shows "%s"', (status, words) => {
  // Without a badge there is nothing to name, so undefined passes through. 'available' has no
  // progress and becomes a download at 0, hence "Downloading update".
  const badge = cornerBadge(status)
  expect(badge && getAriaLabel(badge)).toBe(words)
})
