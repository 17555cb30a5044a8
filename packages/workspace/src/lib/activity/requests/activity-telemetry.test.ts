/*
 * Runs `streamText` against a mock model and checks the entry that the activity recorder hands
 * over for each way a request can end. `recorded` plays a list of stream parts, or throws an error
 * before there is a stream, and returns the entries collected. The tests compare that whole array,
 * so a request recorded twice fails them too.
 */
import { APICallError, simulateReadableStream, streamText } from 'ai'
import { MockLanguageModelV4 } from 'ai/test'
import { expect, test } from 'vitest'
import { activityRecorder, activityTelemetry } from './activity-telemetry.ts'

const usage = { inputTokens: { total: 9, noCache: 4, cacheRead: 5, cacheWrite: 0 }, outputTokens: { total: 2, text: 2, reasoning: 0 } }
const said = [
  { type: 'stream-start', warnings: [] },
  { type: 'text-start', id: '1' },
  { type: 'text-delta', id: '1', delta: 'Yes.' },
  { type: 'text-end', id: '1' },
] as const
const metadata = (modelId: string) => ({ type: 'response-metadata', id: 'r1', modelId }) as const
const finish = (reason: 'error' | 'stop') => ({ type: 'finish', finishReason: { unified: reason, raw: reason }, usage }) as const
const refusal = (statusCode: number, message: string) =>
  new APICallError({ message, url: 'http://provider.test', requestBodyValues: {}, statusCode, isRetryable: false })

async function recorded(chunks: readonly unknown[] | Error, signal?: AbortSignal) {
  const rows: unknown[] = []
  // The callback takes the place of `recordActivity`. Both times differ on every run, so only
  // their type is checked and they are left out of the entry.
  const recorder = activityRecorder({ purpose: 'chat' }, (_, { durationMs, startedAt, ...entry }) => {
    rows.push(entry)
    expect([typeof durationMs, typeof startedAt]).toEqual(['number', 'number'])
  })
  const model = new MockLanguageModelV4({
    modelId: 'maker/model-1.5',
    doStream: async () => {
      if (chunks instanceof Error) throw chunks
      const stream = simulateReadableStream({ chunks: [...chunks] as never[], chunkDelayInMs: 5 })
      // An `Error` in the list breaks the stream itself, like a lost connection. A part of type
      // `error` passes through as data instead, and the stream goes on.
      const breaksOff = new TransformStream<never, never>({
        transform(chunk: unknown, controller) {
          if (chunk instanceof Error) controller.error(chunk)
          else controller.enqueue(chunk as never)
        },
      })
      return { stream: stream.pipeThrough(breaksOff) }
    },
  })
  const { stream } = streamText({
    model,
    prompt: 'Secret words',
    maxRetries: 0,
    abortSignal: signal,
    onError: () => {},
    telemetry: { ...activityTelemetry({ purpose: 'chat' }), integrations: [recorder] },
  })
  // The entry is only recorded once the stream has been read to its end or failure. A rejection
  // here is expected in some cases and must not hide the rows.
  await Array.fromAsync(stream).catch(() => [])
  return rows
}

test('an answered request only names its model if another one answered', async () => {
  // The maker's prefix, the dot and the date don't make it another model, so `modelServed` stays
  // null.
  const same = await recorded([...said, metadata('model-1-5-20260101'), finish('stop')])
  expect(same).toEqual([
    {
      cacheReadTokens: 5,
      cacheWriteTokens: 0,
      finishReason: 'stop',
      inputTokens: 9,
      modelRequested: 'maker/model-1.5',
      modelServed: null,
      outputTokens: 2,
      reasoningTokens: 0,
      responseId: 'r1',
      status: 'finished',
    },
  ])
  expect(await recorded([...said, metadata('other'), finish('stop')])).toMatchObject([{ modelServed: 'other' }])
})

test.each([
  ['refused', refusal(401, 'No such key'), { status: 'failed', error: 'No such key' }],
  ['out of allowance', refusal(429, 'You exceeded your current quota'), { status: 'limited', error: 'You exceeded your current quota' }],
  [
    'broken in the middle',
    [...said, { type: 'error', error: new Error('Overloaded') }, finish('error')],
    { status: 'failed', error: 'Overloaded' },
  ],
  ['cut off', [...said, new Error('Connection lost')], { status: 'failed', error: 'Connection lost' }],
])('a request that is %s is recorded once, as what it was', async (_, chunks, row) => {
  expect(await recorded(chunks)).toMatchObject([row])
})

test('a stopped request is not a failure', async () => {
  // Five parts with 5 ms between them take about 20 ms, so the signal at 8 ms fires before
  // `finish` arrives.
  expect(await recorded([...said, finish('stop')], AbortSignal.timeout(8))).toMatchObject([{ status: 'stopped' }])
})
