/*
 * Runs the real quitting and relaunch code with a person who agrees each time, to check that a
 * throwing `beforeRestart` takes that agreement back.
 */
import { expect, test, vi } from 'vitest'
import { createQuitting } from './quitting.ts'
import { createRelaunch } from './relaunch.ts'

test('a failed restart leaves the app running, and the next quit asks again', async () => {
  const confirm = vi.fn<Parameters<typeof createQuitting>[0]['confirm']>(async () => true)
  const exit = vi.fn<(code: number) => void>()
  const quitting = createQuitting({ confirm, steps: () => [], exit })
  const { relaunchApp } = createRelaunch({ launches: { restart() {} }, quitting })
  const fail = () => {
    throw new Error('The disk is full')
  }
  await expect(relaunchApp({ beforeRestart: fail })).rejects.toThrow('The disk is full')
  expect(exit).not.toHaveBeenCalled()
  // Without the withdrawal, the first yes would still count here and `confirm` would have been
  // called just once.
  await relaunchApp()
  // The person is told that the app comes back.
  expect(confirm.mock.calls).toEqual([[{ restarts: true }], [{ restarts: true }]])
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0))
})
