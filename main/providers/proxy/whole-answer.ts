import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { recordOf } from '@tesselwick/shared/json-of.ts'

/** Refusals take only a few lines, but a web page of any length, sent by something on the way, may come instead. */
const MAX_REFUSAL_BYTES = 256 * 1024
/** How long a refusal may take once it has begun. */
const REFUSAL_PATIENCE_MS = 10_000
/** Much longer than long replies with pictures. The caller holds all of it in memory. */
const MAX_ANSWER_BYTES = 256 * 1024 * 1024
/** A picture comes as a single event. */
const MAX_LINE_LENGTH = 64 * 1024 * 1024
const TOO_LONG = 'The provider’s answer is too long'
/** After a provider has said why it stops, anything else, such as the reply's usage, follows at once. */
const LAST_WORDS_MS = 2_000
/** Servers that imitate Google's API used to give a reason with every piece, so only a longer silence means the end. */
const GOOGLES_LAST_WORDS_MS = 10_000
/** How long a connection may take to end by itself, so that it can be used for the next request. */
const GOODBYE_MS = 1_000

/**
 * Makes sure that a provider's response ends. A reply ends as soon as the provider says that it is complete, even if the connection stays
 * open. A refusal is limited in length and time. A response that is far too long fails.
 */
export function wholeAnswer(response: Response): Response {
  if (!response.body) return response
  const reader = response.body.getReader()
  const headers = new Headers(response.headers)
  // The refusal may be cut, and the client would wait for the missing bytes.
  if (!response.ok) headers.delete('content-length')
  const answer = response.ok ? replyOf(reader, headers) : refusalOf(reader)
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          const { bytes, isOver } = await answer()
          if (bytes?.length) controller.enqueue(bytes)
          if (isOver) controller.close()
        } catch (error) {
          reader.cancel(error).catch(() => {})
          throw error
        }
      },
      cancel: (reason) => reader.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, { status: response.status, statusText: response.statusText, headers })
}

type Reader = ReadableStreamDefaultReader<Uint8Array>
type NextPiece = () => Promise<{ bytes?: Uint8Array; isOver: boolean }>

function refusalOf(reader: Reader): NextPiece {
  const until = performance.now() + REFUSAL_PATIENCE_MS
  let room = MAX_REFUSAL_BYTES
  return async () => {
    const bytes = (await withinTimeout(reader.read(), until - performance.now()))?.value?.subarray(0, room)
    room -= bytes?.length ?? room
    if (room) return { bytes, isOver: false }
    letGo(reader)
    return { bytes, isOver: true }
  }
}

function replyOf(reader: Reader, headers: Headers): NextPiece {
  // A reply in one piece contains no events.
  const watch = /json/i.test(headers.get('content-type') ?? '') ? undefined : new ReplyWatch()
  let length = 0
  return async () => {
    const next = await withinTimeout(reader.read(), watch?.patience() ?? Infinity)
    const bytes = next?.value
    length += bytes?.length ?? 0
    if (length > MAX_ANSWER_BYTES) throw new Error(TOO_LONG)
    if (bytes) watch?.push(bytes)
    const isOver = !bytes || watch?.isOver === true
    if (isOver && !next?.done) letGo(reader, GOODBYE_MS)
    return { bytes, isOver }
  }
}

/** Whatever still arrives isn't part of the response, not even a failure. */
function letGo(reader: Reader, patienceMs = 0) {
  const timer = setTimeout(() => void reader.cancel().catch(() => {}), patienceMs).unref()
  const readOn = async () => {
    while (!(await reader.read()).done);
  }
  readOn().then(
    () => clearTimeout(timer),
    () => clearTimeout(timer),
  )
}

/** Only lines that match are parsed, since nearly every event contains just a piece of the reply. */
const MAY_TELL_THE_END =
  /\[DONE\]|"(?:error|finish|message_stop|response\.(?:completed|failed|incomplete))"|"(?:finish_reason|finishReason|stop_reason)"\s*:\s*"/
/** The last events of the Messages and Responses APIs and of Vercel's. Chat completions end with `[DONE]`. */
const LAST_EVENTS: ReadonlySet<unknown> = new Set([
  'finish',
  'message_stop',
  'response.completed',
  'response.failed',
  'response.incomplete',
])

/** Watches a streamed reply for the provider's sign that it is complete. */
class ReplyWatch {
  isOver = false
  /** Whether the last event has begun. The blank line that ends it may still be missing. */
  #isLast = false
  /** For a provider that has said why it stops: when it last sent anything, and how long it may be silent. */
  #lastWord: number | undefined
  #silenceMs = LAST_WORDS_MS
  /** The current line in pieces, since a long one arrives in many. */
  #line: string[] = []
  #length = 0

  /** How long to wait for the next piece. Undefined, so without a limit, while the reply continues. */
  patience(): number | undefined {
    return this.#lastWord === undefined ? undefined : this.#lastWord + this.#silenceMs - performance.now()
  }

  push(bytes: Uint8Array): void {
    // Latin-1 is enough to search for ASCII words, even if other characters are split.
    const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1')
    const [rest, ...lines] = text.split('\n')
    this.#grow(rest)
    for (const line of lines) {
      this.#read(this.#line.join('').trimEnd())
      this.#line = []
      this.#length = 0
      this.#grow(line)
    }
  }

  #grow(piece: string) {
    this.#length += piece.length
    if (this.#length > MAX_LINE_LENGTH) throw new Error(TOO_LONG)
    this.#line.push(piece)
  }

  #read(line: string) {
    if (!line) this.isOver ||= this.#isLast
    if (!line.startsWith('data:')) return
    if (this.#lastWord !== undefined) this.#lastWord = performance.now()
    if (!MAY_TELL_THE_END.test(line)) return
    const data = line.slice('data:'.length).trim()
    // No client could use an event that isn't valid.
    const event = data === '[DONE]' ? undefined : recordOf(data)
    if (data === '[DONE]' || LAST_EVENTS.has(event?.type)) this.#isLast = true
    else if (event && saysWhyItStops(event)) {
      this.#lastWord = performance.now()
      if (event.candidates) this.#silenceMs = GOOGLES_LAST_WORDS_MS
    }
  }
}

/** Usage and the like may follow. Google, and some servers with chat completions, send nothing more. */
function saysWhyItStops({ candidates, choices, delta, error }: Record<string, unknown>): boolean {
  const said = [candidates, choices, delta].flat().filter(isRecord)
  return Boolean(error) || said.some((part) => part.finishReason || part.finish_reason || part.stop_reason)
}
