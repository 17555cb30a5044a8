/*
 * Runs four subscriptions in a row: the first yields 1 and ends, the second fails to open, the
 * third yields 3 and then breaks, and the fourth yields 4, which aborts the signal. An ordinary
 * end reopens the stream without counting as a failure.
 */
import { expect, test } from 'vitest'
import { followStream } from './follow-stream.ts'

test('a stream that breaks or ends is opened again, until it is released', async () => {
  const released = new AbortController()
  const taken: number[] = []
  const failures: unknown[] = []
  let subscriptions = 0
  await followStream<number>({
    async subscribe() {
      const turn = ++subscriptions
      if (turn === 2) throw new Error('no connection')
      return (async function* () {
        yield turn
        if (turn === 3) throw new Error('lost')
      })()
    },
    take(value) {
      taken.push(value)
      if (value === 4) released.abort()
    },
    signal: released.signal,
    onFailure: (error) => failures.push((error as Error).message),
    reconnectDelayMs: 1,
  })
  expect([taken, failures]).toEqual([
    [1, 3, 4],
    ['no connection', 'lost'],
  ])
})
