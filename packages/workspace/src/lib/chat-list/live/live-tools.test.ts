/*
 * Tests the small tools behind the live chat list, each by itself: postponed reads, merged and
 * collapsed streams, a settable alarm, the warning about repeated reads and the shared
 * subscription to apps. Fake timers are installed before each test, so time moves only when a test
 * advances it, and pending promises get their turn through the asynchronous advance, even by 0 ms.
 */
import { createAlarmGate } from '@tesselwick/shared/alarm-gate.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { host, installWorkspaceHost } from '../../host.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { chatListApps } from '../neighbours.ts'
import { sayAppStoreChanges } from './app-store-changes.ts'
import { heldReads } from './held-reads.ts'
import { chatListRereads } from './rereads.ts'
import { atMoment, collapsed, mergeGenerators } from './streams.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
const [a, b] = ['a', 'b'] as ChatId[]

test('a postponed chat is released once, at its first wait, unless it was read before', async () => {
  const stop = new AbortController()
  const held = heldReads(stop.signal)
  const due = held.due()
  held.hold(a, 100)
  held.hold(b, 50)
  await vi.advanceTimersByTimeAsync(60)
  // At 60 ms, `a` is still waiting for its first time, 100, so this call changes nothing. `b` has
  // been due since 50, and dropping it takes it out again.
  held.hold(a, 100)
  held.drop(b)
  await vi.advanceTimersByTimeAsync(50)
  expect((await due.next()).value).toEqual([a])
  const end = due.next()
  stop.abort()
  expect((await end).done).toBe(true)
})

test('streams are merged as they arrive, and several quick changes cause one event', async () => {
  async function* after(ms: number, ...values: string[]) {
    for (const value of values) {
      await new Promise((resolve) => setTimeout(resolve, ms))
      yield value
    }
  }
  // The values come at 20 and 40 ms from one stream and at 15 and 30 from the other, which gives
  // the order expected below.
  const merged = Array.fromAsync(mergeGenerators(after(20, 'slow', 'slower'), after(15, 'fast', 'faster')))
  await vi.advanceTimersByTimeAsync(100)
  expect(await merged).toEqual(['fast', 'slow', 'faster', 'slower'])
  const burst = (async function* () {
    yield* ['one', 'two', 'three']
  })()
  const fired = collapsed(burst)
  await fired.next()
  await vi.advanceTimersByTimeAsync(0)
  // The first event has been taken already. The rest of the burst may cause just one more.
  expect(await Array.fromAsync(fired)).toHaveLength(1)
})

test('only the latest set time triggers', async () => {
  const stop = new AbortController()
  const moment = atMoment(stop.signal)
  let fires = 0
  const listening = (async () => {
    for await (const _ of moment.fires()) fires++
  })()
  moment.set(Date.now() + 10)
  moment.set(Date.now() + 50)
  await vi.advanceTimersByTimeAsync(40)
  expect(fires).toBe(0)
  await vi.advanceTimersByTimeAsync(20)
  // Some 35 years ahead, far beyond the longest delay that `setTimeout` can hold. Node would fire
  // such a timer after 1 ms.
  moment.set(Date.now() + 2 ** 40)
  await vi.advanceTimersByTimeAsync(100)
  moment.set(Date.now() + 10)
  // Without a time, this cancels the alarm that was just set.
  moment.set()
  await vi.advanceTimersByTimeAsync(100)
  expect(fires).toBe(1)
  stop.abort()
  await listening
})

test('a list that keeps reading itself is reported, and a quiet one is not', () => {
  const warn = vi.fn<(...data: unknown[]) => void>()
  const { logger } = host
  installWorkspaceHost({ logger: { ...logger, warn } })
  let now = 0
  const rereads = chatListRereads(() => now, createAlarmGate({ everyMs: 0 }))
  const burst = (read: number, ms = 1) => rereads.burst({ cause: 'held', fresh: 0, listed: 9, ms, read })
  // Slow, but it read no row again, so it must not count. If it did, 3100 rows would take 32 reads
  // instead of 31.
  burst(0, 9_999)
  for (let count = 0; count < 40; count++) burst(100)
  expect(warn).toHaveBeenCalledWith(
    expect.stringMatching(/^Chat list: read 3100 rows again in 31 reads within a minute \(9 listed; the last for /),
  )
  warn.mockClear()
  // More than a minute later, the earlier reads no longer add up with this one.
  now = 200_000
  burst(100)
  expect(warn).not.toHaveBeenCalled()
  // A single row is reported as well if reading it took this long.
  burst(1, 700.4)
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('read 1 row again in 700 ms for'))
  installWorkspaceHost({ logger })
})

test('however many subscribers there are, a change to the apps is reported once', async () => {
  let tell = () => {}
  const end = vi.fn<() => void>()
  // `tell` is set as soon as `subscribeApps` is called, because an async function runs at once up
  // to its first `await`.
  const apps = { knownApps: () => new Set<string>(), subscribeApps: async (onChange: () => void) => ((tell = onChange), end) }
  onTestFinished(chatListApps.from(apps).give())
  const heard = vi.fn<() => void>()
  const leave = host.publisher.subscribe('app.updated', heard)
  const stops = [sayAppStoreChanges(), sayAppStoreChanges(), sayAppStoreChanges()]
  tell()
  stops[0]()
  // Stopping twice must not count twice: three listeners become two, and stay two.
  stops[0]()
  tell()
  expect(heard).toHaveBeenCalledTimes(2)
  // The subscription is ended in a promise callback, which has to get its turn before the check
  // means anything.
  await vi.advanceTimersByTimeAsync(0)
  expect(end).not.toHaveBeenCalled()
  for (const stop of stops) stop()
  await vi.advanceTimersByTimeAsync(0)
  expect(end).toHaveBeenCalledTimes(1)
  leave()
})
