/*
 * Steps through the generators by hand, so that each change falls at a known moment.
 */
import { expect, test } from 'vitest'
import { distinct, liveRead } from './live-read.ts'

test('a change during the first reading causes another one, and several changes cause just one', async () => {
  let tell = () => {}
  let stopped = false
  let count = 0
  const ending = new AbortController()
  const values = liveRead({
    changes: [
      (onChange) => {
        tell = onChange
        return () => {
          stopped = true
        }
      },
    ],
    read: async () => {
      // `changed` is cleared before `read` runs, so this call sets it again and the second
      // `next()` reads at once. If it were cleared afterwards, that `next()` would wait forever.
      if (++count === 1) tell()
      return count
    },
    signal: ending.signal,
  })
  expect((await values.next()).value).toBe(1)
  expect((await values.next()).value).toBe(2)
  tell()
  tell()
  expect((await values.next()).value).toBe(3)
  // Nothing has changed since the third value, so the generator is waiting here, and only the
  // abort can wake it.
  const last = values.next()
  ending.abort()
  expect((await last).done).toBe(true)
  expect([count, stopped]).toEqual([3, true])
})

test('equal results are only sent once', async () => {
  const seen: unknown[] = []
  for await (const value of distinct(
    (async function* () {
      yield { a: [1] }
      yield { a: [1] }
      yield { a: [2] }
    })(),
  ))
    seen.push(value)
  expect(seen).toEqual([{ a: [1] }, { a: [2] }])
})
