/*
 * Checks how a streamed reply is guarded against ending early, and how a stream that wasn't
 * requested becomes one answer. Replies are put together from a few sample events, and `streamed`
 * cuts them into pieces of a chosen size. `guard` hands out prepared answers one by one and
 * returns the text, the reports and the number of answers left over, which shows whether a second
 * request was made.
 */
import { expect, test } from 'vitest'
import { collapseResponsesStream, guardResponsesStream, type EndedEarlyReport } from './responses-stream.ts'

const event = (type: string, fields: object = {}, end = '\n\n') => `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}${end}`
/**
 * This event ends its lines with `\r\n` and the others with `\n`, so both must be understood.
 */
const CREATED = event('response.created', { sequence_number: 0 }, '\r\n\r\n')
/**
 * `ö` and `ß` take two bytes and the globe four, so small pieces cut characters apart.
 */
const DELTA = event('response.output_text.delta', { delta: 'Größe 🌍', sequence_number: 1 })
const COMPLETED = event('response.completed', { response: { id: 'r' }, sequence_number: 2 })

/** A streamed response whose body arrives in pieces of `size` bytes. */
function streamed(text: string, { size = text.length * 4, error }: { size?: number; error?: Error } = {}) {
  const bytes = new TextEncoder().encode(text)
  let at = 0
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      if (at < bytes.length) controller.enqueue(bytes.subarray(at, (at += size)))
      else if (error) controller.error(error)
      else controller.close()
    },
  })
  // 5 isn't the body's length, and a guarded response is expected to come without this header.
  return new Response(body, { headers: { 'content-type': 'text/event-stream; charset=utf-8', 'content-length': '5' } })
}

async function guard(answers: (Response | Error)[], signal = new AbortController().signal) {
  const reports: EndedEarlyReport[] = []
  const send = async () => {
    const answer = answers.shift()
    // An `Error` in the list stands for a request that fails. With an empty list, a request too
    // many fails as well.
    if (!(answer instanceof Response)) throw answer ?? new Error('Asked too often')
    return answer
  }
  const response = await guardResponsesStream({ send, onEndedEarly: (report) => reports.push(report), signal })
  const text = await response.text().catch((error: unknown) => String(error))
  return { response, text, reports, unasked: answers.length }
}
/**
 * The number follows the last event passed on: 1 after `CREATED`, which has 0, and 2 after
 * `DELTA`.
 */
const ended = (sequence: number) =>
  `event: error\ndata: {"type":"error","sequence_number":${sequence},"code":"stream_ended_early","message":"The provider ended its reply before it was complete.","param":null}\n\n`

test('a complete reply passes unchanged wherever it is split', async () => {
  const whole = `: hello\n\n${CREATED}${DELTA}data: [DONE]\n\n${COMPLETED}`
  for (let size = 1; size < 40; size++) {
    const { text, reports, response } = await guard([streamed(whole, { size })])
    expect([text, reports, response.headers.has('content-length')]).toEqual([whole, [], false])
  }
})

test('a provider that continues without an event, or without output, does not fill the memory', async () => {
  const piece = new TextEncoder().encode('x'.repeat(1024 * 1024))
  const waiting = new TextEncoder().encode(event('response.in_progress', { text: 'x'.repeat(1024 * 1024) }))
  // The first chunk has no line end, so no event is ever complete. The second is a whole event
  // without output. About 300 MiB are offered, and fewer than 100 pulls may happen while nobody
  // reads the response.
  for (const chunk of [piece, waiting]) {
    let sent = 0
    const body = new ReadableStream<Uint8Array>({
      pull(controller) {
        if (sent++ < 300) controller.enqueue(chunk)
        else controller.close()
      },
    })
    const send = async () => new Response(body, { headers: { 'content-type': 'text/event-stream' } })
    await guardResponsesStream({ send, onEndedEarly: () => {}, signal: new AbortController().signal })
    expect(sent).toBeLessThan(100)
  }
})

test('a reply that ends before any output is requested once more', async () => {
  // `CREATED` appears once in the result, so the first attempt's events must be held back and
  // dropped.
  const { text, reports } = await guard([streamed(CREATED), streamed(CREATED + DELTA + COMPLETED)])
  expect(text).toBe(CREATED + DELTA + COMPLETED)
  expect(reports).toMatchObject([{ retry: 'completed', first: { eventTypes: ['response.created'], outputBegan: false } }])
  expect(reports[0]).not.toHaveProperty('second')
})

test('a reply that ends early twice, or after output began, ends as an error', async () => {
  // The third answer stays unasked, since a request is repeated at most once.
  const twice = await guard([streamed(CREATED), streamed(CREATED), streamed(COMPLETED)])
  expect([twice.text, twice.unasked]).toEqual([CREATED + ended(1), 1])
  expect(twice.reports).toMatchObject([{ retry: 'ended-early', second: { outputBegan: false } }])
  // The 20 letters of the unfinished event aren't passed on. The client already has output, which
  // a repeat would send again, so the second answer stays unasked.
  const cut = await guard([streamed(CREATED + DELTA + COMPLETED.slice(0, 20)), streamed(COMPLETED)])
  expect([cut.text, cut.unasked]).toEqual([CREATED + DELTA + ended(2), 1])
  expect(cut.reports).toMatchObject([{ first: { endedMidEvent: true, outputBegan: true } }])
})

test('if a second attempt is refused or fails, its own error is returned', async () => {
  const refused = await guard([streamed(CREATED), Response.json({ error: 'slow down' }, { status: 429 })])
  expect([refused.response.status, refused.text, refused.reports[0].retryStatus]).toEqual([429, '{"error":"slow down"}', 429])
  // Without a second response to return, the first attempt's event is sent, followed by the error.
  const failed = await guard([streamed(CREATED), new Error('unreachable')])
  expect([failed.text, failed.reports[0].retry]).toEqual([CREATED + ended(1), 'failed'])
})

test('a broken body causes an error, and an aborted one is not reported', async () => {
  const broken = await guard([streamed(CREATED + DELTA, { error: new Error('cut') }), streamed(COMPLETED)])
  expect([broken.text, broken.reports, broken.unasked]).toEqual(['Error: cut', [], 1])
  // A signal that is already aborted also prevents the repeat.
  const aborted = await guard([streamed(CREATED), streamed(COMPLETED)], AbortSignal.abort())
  expect([aborted.reports, aborted.unasked]).toEqual([[], 1])
})

// `COMPLETED` has no output, so the item comes from its own event. The failure with the sharing
// code becomes 503, the plain `error` event 400, and a stream that just stops 502.
test.each([
  [DELTA + event('response.output_item.done', { item: { id: 1 } }) + COMPLETED, 200, { id: 'r', output: [{ id: 1 }] }],
  [
    event('response.failed', { response: { error: { code: 'subscription_sharing_user_unavailable' } } }),
    503,
    { error: { code: 'subscription_sharing_user_unavailable' } },
  ],
  [event('error', { message: 'no' }), 400, { error: { type: 'error', message: 'no' } }],
  [CREATED, 502, { error: { code: 'stream_ended_early' } }],
])('an unrequested stream becomes one answer (%#)', async (text, status, body) => {
  const response = await collapseResponsesStream(streamed(text))
  expect(response.status).toBe(status)
  expect(await response.json()).toMatchObject(body)
})
