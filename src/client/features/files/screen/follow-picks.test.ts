/*
 * Checks which picks reach the follower's `show` callback, and how a status and a refusal header
 * become a file answer. The first test is one running sequence, so its steps can't be reordered:
 * each builds on the selection and place left before it.
 */
import { expect, test, vi } from 'vitest'
import type { ListingEntry } from '../listing/contracts.ts'
import { createPickFollower, HELD_SHOW_REST_MS } from './follow-picks.ts'
import { fileAnswerOf } from '../../documents/viewers/states/file-answer.ts'

/**
 * A trailing slash makes a folder. Entries have no key, so picks are compared by path alone.
 */
const pick = (...paths: string[]) =>
  paths.map((path) => ({ entry: { path, kind: path.endsWith('/') ? 'folder' : 'file' } as ListingEntry, hostPath: `/tour/${path}` }))

test('the open file follows single selections next to it, and a held arrow key only where it stops', () => {
  vi.useFakeTimers()
  const shown: string[] = []
  const follower = createPickFollower((hostPath) => void shown.push(hostPath))
  follower.standsAt({ arrivals: 0, openFile: '/tour/a.txt' })
  // The initial selection doesn't count, nor does selecting the open file, a folder or several files.
  for (const rows of [pick('b.txt'), pick('a.txt'), pick('Music/'), pick('a.txt', 'b.txt')]) follower.picked(rows)
  expect(shown).toEqual([])
  follower.picked(pick('b.txt'))
  expect(shown).toEqual(['/tour/b.txt'])

  follower.arrowPressed(true)
  for (const name of ['c.txt', 'd.txt', 'e.txt']) {
    follower.picked(pick(name))
    // 75 ms is shorter than the 150 ms rest, so the next pick clears the timer first. Only the one
    // for `e.txt` runs out.
    vi.advanceTimersByTime(HELD_SHOW_REST_MS / 2)
  }
  expect(shown).toHaveLength(1)
  vi.advanceTimersByTime(HELD_SHOW_REST_MS)
  expect(shown).toEqual(['/tour/b.txt', '/tour/e.txt'])

  follower.standsAt({ arrivals: 1, openFile: undefined })
  follower.arrowPressed(false)
  follower.picked(pick('a.txt'))
  // No longer the arrival pick, so only the missing open file holds it back.
  follower.picked(pick('b.txt'))
  expect(shown).toHaveLength(2)
  vi.useRealTimers()
})

test.each([
  [200, '', { kind: 'readable' }],
  [403, 'account', { kind: 'refused', reason: 'account' }],
  [403, 'system', { kind: 'refused', reason: 'system' }],
  [403, '', { kind: 'private' }],
])('an answer of %i with the reason "%s" says that a file is %j', (status, reason, told) => {
  expect(fileAnswerOf({ status, headers: new Headers(reason ? { 'x-tesselwick-refusal': reason } : {}) })).toEqual(told)
})
