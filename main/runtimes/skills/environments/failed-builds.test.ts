/*
 * Checks when a remembered failure is returned and when it is forgotten, with the time and the
 * registry's answer passed in.
 */
import { expect, test } from 'vitest'
import { knownFailure, rememberFailure } from './failed-builds.ts'

test('a failed build is tried again after ten minutes, or as soon as its registry answers', async () => {
  const answers = async () => true
  const later = Date.now() + 11 * 60 * 1000
  const broken = { exitCode: 1, output: 'No solution found' }
  rememberFailure('/broken', broken, 'http://registry.test/')
  // This output doesn't match UNREACHABLE, so an answering registry doesn't end the wait.
  expect(await knownFailure('/broken', { answers })).toBe(broken)
  expect(await knownFailure('/broken', { answers, now: later })).toBeUndefined()
  // The call before deleted the entry, so even at the present time nothing is found and no request
  // is sent.
  expect(await knownFailure('/broken')).toBeUndefined()

  const offline = { exitCode: 1, output: 'request failed, reason: getaddrinfo ENOTFOUND registry.test' }
  rememberFailure('/offline', offline, 'http://registry.test/')
  expect(await knownFailure('/offline', { answers: async () => false })).toBe(offline)
  expect(await knownFailure('/offline', { answers })).toBeUndefined()
})
