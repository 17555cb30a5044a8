/*
 * Checks with fake timers that `putOff` runs its work at most once and leaves no handler behind.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { putOff } from './put-off.ts'

beforeEach(() => {
  vi.useFakeTimers()
  // Vitest runs the returned function after each test.
  return () => vi.useRealTimers()
})

test('postponed work is done once: after its delay, or when the window closes', async () => {
  const finishing = new Set<() => void | Promise<void>>()
  const page = {
    onLeaving(finish: () => void | Promise<void>) {
      finishing.add(finish)
      return () => void finishing.delete(finish)
    },
  }
  const done: string[] = []
  putOff(() => void done.push('in time'), 300, page)
  await vi.advanceTimersByTimeAsync(300)
  putOff(() => void done.push('never'), 300, page)()
  putOff(() => void done.push('as it leaves'), 300, page)
  // Only the third job is still registered. Finishing it clears its timer, so running the
  // remaining timers doesn't repeat it.
  await Promise.all(Array.from(finishing, async (finish) => finish()))
  await vi.runAllTimersAsync()
  expect(done).toEqual(['in time', 'as it leaves'])
  expect(finishing.size).toBe(0)
})
