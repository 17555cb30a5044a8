/*
 * Checks how `thinkingAfter` carries the start of a wait from one state of a turn to the next.
 * Each result is passed back in as `seen`, so the order of the calls matters.
 */
import { expect, test, vi } from 'vitest'
import { thinkingAfter } from './use-thinking.ts'

const at = (seconds: number) => new Date(Date.UTC(2026, 4, 4, 9, 0, seconds))
const thinks = (since: Date) => ({ phase: 'working' as const, live: { kind: 'thinking' as const, since } })

test('waiting is measured from its beginning, even once the provider answers, and is shown until the next text has appeared', () => {
  const begun = thinkingAfter(undefined, thinks(at(0)), false)
  const answered = thinkingAfter(begun, thinks(at(8)), false)
  expect(answered.thinking).toEqual({ since: at(0) })
  const beforeWords = thinkingAfter(answered, { phase: 'working' }, true)
  expect(beforeWords.thinking).toEqual({ since: at(0), isOver: true })
  expect(thinkingAfter(beforeWords, { phase: 'done' }, false).thinking).toBeUndefined()
  // The earlier thinking was marked as over, so this one starts at 9 seconds instead of keeping 0.
  expect(thinkingAfter(beforeWords, thinks(at(9)), false).thinking).toEqual({ since: at(9) })
})

test('a turn that is retried much later counts as thinking from then on', () => {
  // A retried turn takes its start from the clock, so the clock is fixed at 50 seconds, well after
  // the recorded 3.
  vi.setSystemTime(at(50))
  const failed = thinkingAfter(undefined, { phase: 'done' }, false)
  expect(thinkingAfter(failed, thinks(at(3)), false).thinking).toEqual({ since: at(50) })
  vi.useRealTimers()
})
