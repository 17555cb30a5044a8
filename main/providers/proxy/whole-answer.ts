import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'

/** Refusals are a few lines. In place of one there may stand a page of whatever lies in between, of any length. */
const MAX_REFUSAL_BYTES = 256 * 1024
/** How long a refusal may take once it has begun. */
const REFUSAL_PATIENCE_MS = 10_000
/** Long replies with pictures stay far below; whoever asked holds all of it. */
const MAX_ANSWER_BYTES = 256 * 1024 * 1024
/** Pictures come as one event. */
const MAX_LINE_LENGTH = 64 * 1024 * 1024
const TOO_LONG = 'The provider’s answer is too long'
/** What a provider that has said why it stops may still have to say, such as the reply's usage, comes at once. */
const LAST_WORDS_MS = 2_000
/** Servers that speak like Google once gave a reason with every piece: only a long silence after it is an end. */
const GOOGLES_LAST_WORDS_MS = 10_000
/** How long a connection may take to end by itself, so that the next request can use it. */
const GOODBYE_MS = 1_000

/**
 * A provider's answer that comes to its end: a reply as soon as the provider has said that it is done, whether or not it then
 * closes the connection, and a refusal after a bounded length and time. An answer beyond every measure fails.
 */
export function wholeAnswer(response: Response): Response {
  if (!response.body) return response
  const reader = response.body.getReader()
  const headers = new Headers(response.headers)
  // Cut short, it would be waited for.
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
  // One that comes in one piece has no events.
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

/** Nothing that still comes is part of the answer, failures included. */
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

/** What a line must have to be worth reading: nearly every event of a reply holds a piece of it and no more. */
const MAY_TELL_THE_END =
  /\[DONE\]|"(?:error|finish|message_stop|response\.(?:completed|failed|incomplete))"|"(?:finish_reason|finishReason|stop_reason)"\s*:\s*"/
/** The last events of the messages and responses kinds, and of Vercel's. Chat completions end with `[DONE]`. */
const LAST_EVENTS: ReadonlySet<unknown> = new Set([
  'finish',
  'message_stop',
  'response.completed',
  'response.failed',
  'response.incomplete',
])

/** Reads along in a streamed reply for the provider's word that it is over. */
class ReplyWatch {
  isOver = false
  /** The last event was begun; the blank line that completes it is still to come. */
  #isLast = false
  /** When a provider that has said why it stops was last heard, and how long it may be silent. */
  #lastWord: number | undefined
  #silenceMs = LAST_WORDS_MS
  /** The line under way: a long one comes in many pieces. */
  #line: string[] = []
  #length = 0

  /** How long to wait for the next piece; as long as it takes while the reply goes on. */
  patience(): number | undefined {
    return this.#lastWord === undefined ? undefined : this.#lastWord + this.#silenceMs - performance.now()
  }

  push(bytes: Uint8Array): void {
    // Every word that is looked for is plain ASCII, wherever other characters are cut.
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
    const event = data === '[DONE]' ? undefined : readObject(data)
    if (data === '[DONE]' || LAST_EVENTS.has(event?.type)) this.#isLast = true
    else if (event && saysWhyItStops(event)) {
      this.#lastWord = performance.now()
      if (event.candidates) this.#silenceMs = GOOGLES_LAST_WORDS_MS
    }
  }
}

function readObject(json: string): Record<string, unknown> | undefined {
  // No event that a client would make anything of.
  const value = jsonOf(json)
  return isRecord(value) ? value : undefined
}

/** Usage and the like may follow. Google says nothing more, and neither do some servers of chat completions. */
function saysWhyItStops({ candidates, choices, delta, error }: Record<string, unknown>): boolean {
  const said = [candidates, choices, delta].flat().filter(isRecord)
  return Boolean(error) || said.some((part) => part.finishReason || part.finish_reason || part.stop_reason)
}
