import { EventLog, parseServerSentEvents, type StreamSummary } from './event-log.ts'
import { readText } from '../../base/files/read-text.ts'

export const STREAM_ENDED_EARLY_CODE = 'stream_ended_early'
export const STREAM_ENDED_EARLY_MESSAGE = 'The provider ended its reply before it was complete.'

/** How much is held back while a reply has no output yet. */
const MAX_HELD_BYTES = 16 * 1024 * 1024
/** The longest reply that can be returned in one piece. */
const MAX_COLLAPSED_BYTES = 128 * 1024 * 1024

/** "ended-early": the body ended without the event that ends a response. */
type RelayEnd = 'canceled' | 'completed' | 'ended-early' | 'failed'

export type EndedEarlyReport = {
  first: StreamSummary
  /** The result of the second attempt. Absent if output had already begun, since there is no second attempt then. */
  retry?: RelayEnd | 'refused'
  retryStatus?: number
  second?: StreamSummary
}

type Reader = ReadableStreamDefaultReader<Uint8Array>
type OpenedStream = {
  /** The complete events read so far. */
  held: Uint8Array<ArrayBuffer>[]
  log: EventLog
  /** Set while the body is open. */
  reader?: Reader
  signal: AbortSignal
  thrown?: unknown
}

/**
 * Forwards a streamed reply of the Responses API. If it ends before any output, the request is sent once more. If it ends without its
 * closing event, an `error` event is added, so that the client doesn't take a cut reply for a short one.
 */
export async function guardResponsesStream({
  send,
  onEndedEarly,
  signal,
}: {
  send: () => Promise<Response>
  onEndedEarly: (report: EndedEarlyReport) => void
  signal: AbortSignal
}): Promise<Response> {
  const response = await send()
  if (!isEventStream(response)) return response
  const opened = await openStream(response.body, signal)
  if (signal.aborted) return relay(response, opened, () => {})
  if (opened.reader || 'thrown' in opened) {
    return relay(response, opened, (how, log) => {
      if (how === 'ended-early') onEndedEarly({ first: log.summary() })
    })
  }

  const first = opened.log.summary()
  let again: Response
  try {
    again = await send()
  } catch {
    // Forward the first reply, which shows the actual problem.
    onEndedEarly({ first, retry: signal.aborted ? 'canceled' : 'failed' })
    return relay(response, opened, () => {})
  }
  if (!isEventStream(again)) {
    onEndedEarly({ first, retry: 'refused', retryStatus: again.status })
    return again
  }
  return relay(again, await openStream(again.body, signal), (how, log) =>
    onEndedEarly({ first, retry: how, ...(how === 'ended-early' && { second: log.summary() }) }),
  )
}

const isEventStream = (response: Response): response is Response & { body: ReadableStream<Uint8Array> } =>
  response.body !== null && (response.headers.get('content-type') ?? '').startsWith('text/event-stream')

/** Reads until output begins, the body ends, or too much would be held back. */
async function openStream(body: ReadableStream<Uint8Array>, signal: AbortSignal): Promise<OpenedStream> {
  const reader = body.getReader()
  // A body that has failed meanwhile can't be canceled, and needn't be.
  const cancel = () => void reader.cancel(signal.reason).catch(() => {})
  if (signal.aborted) cancel()
  else signal.addEventListener('abort', cancel, { once: true })
  const log = new EventLog()
  const held: Uint8Array<ArrayBuffer>[] = []
  try {
    for (let heldBytes = 0; !log.pastLifecycle && heldBytes < MAX_HELD_BYTES;) {
      const { done, value } = await reader.read()
      if (done) {
        log.end()
        return { held, log, signal }
      }
      const events = log.push(value)
      if (events) held.push(events)
      heldBytes += events?.length ?? 0
    }
    return { held, log, reader, signal }
  } catch (thrown) {
    cancel()
    return { held, log, signal, thrown }
  }
}

/** Forwards the provider's response: first the events held back, then the rest. `onEnd` is called once with how it ended. */
function relay(upstream: Response, opened: OpenedStream, onEnd: (how: RelayEnd, log: EventLog) => void): Response {
  const { held, log, reader, signal } = opened
  let isOver = false
  const end = (how: RelayEnd) => {
    if (!isOver) onEnd(how, log)
    isOver = true
  }
  type Controller = ReadableStreamDefaultController<Uint8Array>
  const fail = (controller: Controller, error: unknown) => {
    end('failed')
    controller.error(error)
  }
  const close = (controller: Controller) => {
    if (log.terminal) end('completed')
    else if (signal.aborted) end('canceled')
    else {
      controller.enqueue(endedEarlyEvent(log))
      end('ended-early')
    }
    controller.close()
  }

  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const next = held.shift()
        if (next) return controller.enqueue(next)
        if ('thrown' in opened) return fail(controller, opened.thrown)
        if (!reader) return close(controller)
        try {
          for (;;) {
            const { done, value } = await reader.read()
            if (done) break
            const events = log.push(value)
            if (events) return controller.enqueue(events)
          }
        } catch (error) {
          // The body may still be open if its content was the problem.
          reader.cancel(error).catch(() => {})
          return fail(controller, error)
        }
        log.end()
        close(controller)
      },
      cancel(reason) {
        end('canceled')
        return reader?.cancel(reason)
      },
    },
    { highWaterMark: 0 },
  )
  const headers = new Headers(upstream.headers)
  headers.delete('content-length')
  return new Response(body, { status: upstream.status, statusText: upstream.statusText, headers })
}

function endedEarlyEvent(log: EventLog): Uint8Array {
  const event = {
    type: 'error',
    sequence_number: log.lastSequence + 1,
    code: STREAM_ENDED_EARLY_CODE,
    message: STREAM_ENDED_EARLY_MESSAGE,
    param: null,
  }
  return new TextEncoder().encode(`event: error\ndata: ${JSON.stringify(event)}\n\n`)
}

/** Converts a stream to the single JSON body that the client expects. The client itself didn't ask for a stream. */
export async function collapseResponsesStream(upstream: Response): Promise<Response> {
  if (!upstream.ok || !upstream.body) return upstream
  const output: unknown[] = []
  for (const event of parseServerSentEvents(await readText(upstream, MAX_COLLAPSED_BYTES))) {
    const response = event.response as { error?: unknown } | undefined
    switch (event.type) {
      case 'response.output_item.done':
        output.push(event.item)
        break
      case 'response.completed':
      case 'response.incomplete':
        return Response.json({ ...response, output })
      case 'response.failed':
        return failed(response?.error)
      case 'error':
        return failed(event.error ?? event)
    }
  }
  return failed({ code: STREAM_ENDED_EARLY_CODE, message: STREAM_ENDED_EARLY_MESSAGE })
}

const failed = (error: unknown) => Response.json({ error }, { status: statusForError(error) })

const STATUS_BY_CODE = new Map<unknown, number>([
  ['subscription_sharing_invalid_user', 401],
  ['subscription_sharing_usage_limit_exceeded', 403],
  [STREAM_ENDED_EARLY_CODE, 502],
  ['subscription_sharing_usage_unavailable', 503],
  ['subscription_sharing_user_unavailable', 503],
])

function statusForError(error: unknown): number {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined
  return STATUS_BY_CODE.get(code) ?? 400
}
