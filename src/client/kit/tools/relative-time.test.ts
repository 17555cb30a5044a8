import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { displayLocaleOf } from './display-locale.ts'
import { clockSubscriber, formatRelativeTime, getSharedNow, relativeTickMs } from './relative-time.ts'

const now = new Date(2026, 11, 26, 12).getTime()

test.each([
  [new Date(2026, 11, 26, 12, 5), 'just now'],
  [new Date(2026, 11, 26, 11, 59, 30), 'just now'],
  [new Date(2026, 11, 26, 11, 55), '5 minutes ago'],
  [new Date(2026, 11, 26, 1), '11 hours ago'],
  [new Date(2026, 11, 25, 11), 'yesterday'],
  [new Date(2026, 11, 20, 23), '6 days ago'],
  [new Date(2026, 11, 19, 12), 'Dec 19'],
  [new Date(2025, 2, 4), 'Mar 4, 2025'],
])('%s is shown as "%s"', (instant, words) => expect(formatRelativeTime(instant, now)).toBe(words))

test('dates follow the person’s region, in English', () => {
  expect(['DE', undefined, '../x'].map(displayLocaleOf)).toEqual(['en-DE', 'en-US', 'en-US'])
  const third = new Date(2026, 1, 3, 15)
  const dateIn = (region: string) => Intl.DateTimeFormat(displayLocaleOf(region), { dateStyle: 'short', timeStyle: 'short' }).format(third)
  expect(['TR', 'RU', 'TH', 'CN'].map(dateIn)).toEqual(['03/02/2026, 15:00', '03/02/2026, 15:00', '03/02/2026, 15:00', '2026/02/03, 15:00'])
})

beforeEach(() => {
  vi.useFakeTimers({ now })
  vi.stubGlobal('document', { addEventListener() {} })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('all times with the same interval share one timer, which runs while there are any', () => {
  const everyMs = relativeTickMs(0) ?? 0
  expect(relativeTickMs(30 * 86_400_000)).toBeUndefined()
  expect(clockSubscriber(everyMs)).toBe(clockSubscriber(everyMs))
  const heard = [vi.fn<() => void>(), vi.fn<() => void>()]
  const leave = heard.map((listener) => clockSubscriber(everyMs)(listener))
  expect(vi.getTimerCount()).toBe(1)
  vi.advanceTimersByTime(everyMs)
  expect(heard.map((listener) => listener.mock.calls.length)).toEqual([1, 1])
  expect(getSharedNow()).toBe(now + everyMs)
  for (const unsubscribe of leave) unsubscribe()
  expect(vi.getTimerCount()).toBe(0)
})
