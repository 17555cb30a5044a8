/*
 * Drives the requesting side of a channel through a fake `send` and fake timers, so that answers,
 * the time limit and the loss of the other side come exactly when the test wants them. A second
 * channel has a `send` that throws.
 */
import { expect, test, vi } from 'vitest'
import { createRequests, type RequestMessage } from './requests.ts'

test('each question ends once: with its answer, by its time limit, or with the other side', async () => {
  vi.useFakeTimers()
  try {
    const sent: RequestMessage[] = []
    const channel = createRequests({ send: (message) => sent.push(message), timeoutMs: 1500 })
    const [first, second, third] = ['a', 'b', 'c'].map((question) => channel.request(question).catch((error: Error) => error.message))
    expect(sent).toEqual(['a', 'b', 'c'].map((request, at) => ({ type: 'request', id: at + 1, request })))
    channel.settle({ id: 2, result: 'two' })
    channel.settle({ id: 1, error: 'no' })
    // Question 1 was already taken out by its error, so this second answer finds nothing to
    // settle.
    channel.settle({ id: 1, result: 'late' })
    expect([await first, await second]).toEqual(['no', 'two'])
    vi.advanceTimersByTime(1500)
    expect(await third).toBe('No answer within 1.5s')
    const left = channel.request('d').catch((error: Error) => error.message)
    channel.abandon('The page is gone')
    expect([await left, sent.at(-1)?.id]).toEqual(['The page is gone', 4])
  } finally {
    vi.useRealTimers()
  }
  const broken = createRequests({
    send() {
      throw new Error('No way')
    },
    timeoutMs: 10,
  })
  await expect(broken.request('a')).rejects.toThrow('No way')
})
