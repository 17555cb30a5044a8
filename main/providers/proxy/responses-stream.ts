import { EventLog, parseServerSentEvents, type StreamSummary } from './event-log.ts'
import { readText } from '../../base/files/read-text.ts'

export const STREAM_ENDED_EARLY_CODE = 'stream_ended_early'
export const STREAM_ENDED_EARLY_MESSAGE = 'The provider ended its reply before it was complete.'

/** How much is kept back while a reply has no output yet. */
const MAX_HELD_BYTES = 16 * 1024 * 1024
/** How long a reply may be that the client wants in one piece. */
const MAX_COLLAPSED_BYTES = 128 * 1024 * 1024

/** "ended-early": the body ended without the event that closes a response. */
type RelayEnd = 'canceled' | 'completed' | 'ended-early' | 'failed'

export type EndedEarlyReport = {
  first: StreamSummary
  /** How the second attempt went. Absent when output had begun, since then none is made. */
  retry?: RelayEnd | 'refused'
  retryStatus?: number
  second?: StreamSummary
}

type Reader = ReadableStreamDefaultReader<Uint8Array>
type OpenedStream = {
  /** Whole events read so far. */
  held: Uint8Array<ArrayBuffer>[]
  log: EventLog
  /** While the body is open. */
  reader?: Reader
  signal: AbortSignal
  thrown?: unknown
}

/**
 * Passes on a streamed reply of the Responses API. One that ends before any output is asked for once
 * more; one that ends without its closing event gets an `error` event, so that the client does not
 * take a cut reply for a short answer.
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
    // The first reply says what went wrong: it ended early.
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

/** Reads until output begins, or until the body is over or too long to be kept back. */
async function openStream(body: ReadableStream<Uint8Array>, signal: AbortSignal): Promise<OpenedStream> {
  const reader = body.getReader()
  // A body that failed meanwhile can't be cancelled, and need not be.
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

/** The upstream's response with the held events and then the rest. `onEnd` hears once how it ended. */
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
          // It may still be open, when it was its content that could not be used.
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

/** Turns a stream that only we asked for into the one JSON body that the client expects. */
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
