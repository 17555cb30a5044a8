/*
 * Checks the three bounded waits under fake timers, so that limits of up to a minute take no real
 * time. Each row of the table starts one wait and gives the value or error with which it must end;
 * the shared test body turns a rejection into a value, so both outcomes are compared in the same
 * way. The last test looks at what a wait leaves behind, then returns to real timers to see which
 * of them hold the process.
 */
import { getEventListeners } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { settledWithin, untilAborted, withinTimeout } from './bounded-waits.ts'

const MINUTE = 60_000
/**
 * An Error passed as the value makes the promise reject with it; any other value resolves it.
 */
const after = <Value>(ms: number, value: Value) =>
  new Promise<Value>((resolve, reject) => void setTimeout(() => (value instanceof Error ? reject(value) : resolve(value)), ms))
/**
 * With 0 the signal is already aborted when it is returned. No abort event follows then, so
 * `untilAborted` has to look at `signal.aborted` itself.
 */
const aborting = (ms: number, reason?: unknown) => {
  const leaving = new AbortController()
  if (ms) setTimeout(() => leaving.abort(reason), ms)
  else leaving.abort(reason)
  return leaving.signal
}
const failure = new Error('Failed')
const late = () => new Error('Late')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// The waits are functions because the table is built before `beforeEach` installs the fake timers.
// A promise made directly in a row would start its timer too early, on the real clock.
test.each<[string, () => Promise<unknown>, unknown]>([
  ['an answer in time', () => withinTimeout(after(1, 'here'), 5), 'here'],
  ['a failure in time', () => withinTimeout(after(1, failure), 5), failure],
  ['no answer in time', () => withinTimeout(after(9, 'here'), 5), undefined],
  ['no answer in time, with one in its place', () => withinTimeout(after(9, 'here'), 5, () => false), false],
  ['no answer in time, with an error for it', () => withinTimeout(after(9, 'here'), 5, late), late()],
  [
    'no answer in time, which throws',
    () =>
      withinTimeout(after(9, 'here'), 5, () => {
        throw late()
      }),
    late(),
  ],
  ['a failure after its time', () => withinTimeout(after(9, failure), 5), undefined],
  ['an answer without a limit', () => withinTimeout(after(MINUTE, 'here'), Infinity, late), 'here'],
  ['an answer for whom a failure is an end', () => settledWithin(after(1, 'here'), 5), 'here'],
  ['a failure that is an end', () => settledWithin(after(1, failure), 5), undefined],
  ['an end that does not come', () => settledWithin(new Promise(() => {}), 5), undefined],
  ['an answer with nobody to abort it', () => untilAborted(after(1, 'here'), undefined), 'here'],
  ['an answer before an abort', () => untilAborted(after(1, 'here'), aborting(5)), 'here'],
  ['a failure before an abort', () => untilAborted(after(1, failure), aborting(5)), failure],
  ['an abort before the answer', () => untilAborted(after(9, 'here'), aborting(5, late())), late()],
  ['an abort with words for a reason', () => untilAborted(after(9, 'here'), aborting(5, 'user')), new Error('The request was canceled.')],
  ['an abort before all', () => untilAborted(Promise.resolve('here'), aborting(0, late())), late()],
  ['a failure after an abort before all', () => untilAborted(after(1, failure), aborting(0, late())), late()],
  ['an abort with an answer in its place', () => untilAborted(after(9, 'here'), aborting(5), () => 'gone'), 'gone'],
])('%s', async (_, wait, outcome) => {
  // Caught before the clock moves, so that a rejection during the advance already has its handler.
  const ended = wait().catch((error: unknown) => error)
  // If nobody handled a late result, the test run would fail.
  await vi.advanceTimersByTimeAsync(MINUTE)
  // `late()` makes a new error on each call, so errors are compared by content rather than
  // identity.
  expect(await ended).toEqual(outcome)
})

test('a wait that has ended leaves nothing behind, and one that continues keeps no process running unless it should', async () => {
  const { signal } = new AbortController()
  await Promise.all([withinTimeout(Promise.resolve(), MINUTE), untilAborted(Promise.resolve(), signal)])
  // The signal never aborts, so `once` can't remove the listener; only the cleanup in `finally`
  // does. Likewise, the timer of a minute would still be counted if it weren't cleared.
  expect([vi.getTimerCount(), getEventListeners(signal, 'abort').length]).toEqual([0, 0])

  vi.useRealTimers()
  // Spied on only after the switch, so that it records the platform's own timers.
  const held = vi.spyOn(globalThis, 'setTimeout')
  const never = new Promise(() => {})
  void withinTimeout(never, 1)
  void withinTimeout(never, 1, undefined, { ref: true })
  // `withinTimeout` sets its timer before its first await, so both timers are already recorded
  // here.
  expect(held.mock.results.map(({ value }) => (value as NodeJS.Timeout).hasRef())).toEqual([false, true])
  held.mockRestore()
})
