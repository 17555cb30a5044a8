/*
 * Checks when wholeAnswer treats an answer as finished although its connection stays open. Fake
 * timers drive both the delays between pieces and the time limits being tested, so the expected
 * milliseconds are exact. Each case must also return the text of all its pieces.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { wholeAnswer } from './whole-answer.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`
const chat = (delta: object, finish_reason?: string) => event({ choices: [{ delta, finish_reason }] })
const google = (text: string) => event({ candidates: [{ content: { parts: [{ text }] }, finishReason: 'STOP' }] })

/** Reads an answer whose pieces arrive after these delays on a connection that stays open. Returns the result and when it ended. */
async function read(pieces: [afterMs: number, text: string][], status = 200) {
  const left = vi.fn<() => void>()
  const body = new ReadableStream<Uint8Array>({
    async start(controller) {
      for (const [ms, text] of pieces) {
        await new Promise((resolve) => setTimeout(resolve, ms))
        // Once the stream is canceled, its controller no longer accepts pieces and `enqueue` would
        // throw.
        if (!left.mock.calls.length) controller.enqueue(new TextEncoder().encode(text))
      }
    },
    cancel: left,
  })
  const begun = performance.now()
  const whole = wholeAnswer(new Response(body, { status })).text()
  const ended = whole.then((text) => ({ text, ms: performance.now() - begun }))
  await vi.advanceTimersByTimeAsync(60_000)
  // The source never closes its stream, so this call is the only sign that the connection was let
  // go.
  expect(left).toHaveBeenCalledOnce()
  return ended
}

// Delays count from the piece before, so the first case ends at 5 + 9000 + 1 = 9006. After a
// reason to stop, each `data:` line restarts the wait: usage at 1000 gives 1000 + 2000 = 3000, and
// the second Google piece gives 8000 + 10,000 = 18,000. Lines starting with a colon don't restart
// it, so that case still ends at 2000.
test.each<[string, [number, string][], number, number?]>([
  [
    'its end mark',
    [
      [5, chat({ content: 'Hi' })],
      [9000, 'data: [DO'],
      [1, 'NE]\r\n\r\n'],
    ],
    9006,
  ],
  [
    'words of the mark in the reply',
    [
      [0, event({ delta: { text: '"type":"message_stop" [DONE]' } })],
      [9000, event({ type: 'message_stop' })],
    ],
    9000,
  ],
  [
    'a reason to stop, its usage and nothing more',
    [
      [0, chat({}, 'stop')],
      [1000, event({ choices: [], usage: {} })],
    ],
    3000,
  ],
  [
    'signs of life after its reason',
    [
      [0, chat({}, 'stop')],
      [1500, ': waiting\n\n'],
      [100, ': waiting\n\n'],
    ],
    2000,
  ],
  [
    'a reason with every piece',
    [
      [0, google('Well, ')],
      [8000, google('yes.')],
    ],
    18_000,
  ],
  ['a refusal without an end', [[0, '<p>']], 10_000, 502],
])('an answer is complete after %s', async (_, pieces, ms, status) => {
  expect(await read(pieces, status)).toEqual({ text: pieces.map(([, text]) => text).join(''), ms })
})
