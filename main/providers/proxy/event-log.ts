import { jsonOf } from '@tesselwick/shared/json-of.ts'
/** Events that announce a response before any of its output. */
const LIFECYCLE_EVENTS = new Set(['keepalive', 'response.created', 'response.in_progress', 'response.queued'])
const TERMINAL_EVENTS = new Set(['error', 'response.completed', 'response.failed', 'response.incomplete'])
/** The events that the model client uses. It ignores all others. */
const SDK_EVENTS = new Set([
  ...LIFECYCLE_EVENTS,
  ...TERMINAL_EVENTS,
  'response.apply_patch_call_operation_diff.delta',
  'response.apply_patch_call_operation_diff.done',
  'response.code_interpreter_call_code.delta',
  'response.code_interpreter_call_code.done',
  'response.custom_tool_call_input.delta',
  'response.function_call_arguments.delta',
  'response.function_call_arguments.done',
  'response.image_generation_call.partial_image',
  'response.output_item.added',
  'response.output_item.done',
  'response.output_text.annotation.added',
  'response.output_text.delta',
  'response.reasoning_summary_part.added',
  'response.reasoning_summary_part.done',
  'response.reasoning_summary_text.delta',
  'response.refusal.delta',
  'response.refusal.done',
])
const DISTINCT_EVENT_CAP = 50
const RECENT_EVENT_COUNT = 10
/** A picture comes as a single event. Anything longer is no longer buffered. */
const MAX_EVENT_LENGTH = 64 * 1024 * 1024
/** An event ends with a blank line. */
const EVENT_END = /\r?\n\r?\n/g
/** The length of the longest event end without its last character. */
const LONGEST_OPEN_END = 3

export type StreamSummary = {
  endedMidEvent: boolean
  /** In the order in which they first appeared. */
  eventTypes: string[]
  lastEventTypes: string[]
  outputBegan: boolean
  unreadByClient: string[]
}

/** Inspects a stream of events as it passes, and lets only complete events through. */
export class EventLog {
  /** Whether any event other than a lifecycle event has been seen. */
  pastLifecycle = false
  terminal = false
  endedMidEvent = false
  lastSequence = -1

  #pending = ''
  /** The last characters of `#pending`, since an event's end may be split between two chunks. */
  #tail = ''
  readonly #distinct = new Set<string>()
  #recent: string[] = []
  readonly #decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  readonly #encoder = new TextEncoder()

  /** Returns the bytes of the events that this chunk completes. Throws if an event never ends. */
  push(chunk: Uint8Array): Uint8Array<ArrayBuffer> | undefined {
    const text = this.#decoder.decode(chunk, { stream: true })
    const searched = this.#tail + text
    let end = 0
    for (const match of searched.matchAll(EVENT_END)) end = match.index + match[0].length
    const cut = end - this.#tail.length
    this.#tail = searched.slice(Math.max(end, searched.length - LONGEST_OPEN_END))
    if (!end) {
      this.#pending += text
      if (this.#pending.length > MAX_EVENT_LENGTH) throw new Error('The provider sent an event that is too long')
      return undefined
    }
    const complete = this.#pending + text.slice(0, cut)
    this.#pending = text.slice(cut)
    for (const event of complete.split(EVENT_END)) this.#read(event)
    return this.#encoder.encode(complete)
  }

  /** Call at the end of the body. Drops an incomplete event. */
  end() {
    this.endedMidEvent = (this.#pending + this.#decoder.decode()).trim() !== ''
    this.#pending = ''
    this.#tail = ''
  }

  summary(): StreamSummary {
    const eventTypes = [...this.#distinct]
    return {
      endedMidEvent: this.endedMidEvent,
      eventTypes,
      lastEventTypes: this.#recent,
      outputBegan: this.pastLifecycle,
      unreadByClient: eventTypes.filter((type) => !SDK_EVENTS.has(type)),
    }
  }

  #read(text: string) {
    const event = readEvent(text)
    if (typeof event?.type !== 'string') return
    const { sequence_number: sequence, type } = event
    if (typeof sequence === 'number') this.lastSequence = Math.max(this.lastSequence, sequence)
    if (this.#distinct.size < DISTINCT_EVENT_CAP) this.#distinct.add(type)
    this.#recent = [...this.#recent, type].slice(-RECENT_EVENT_COUNT)
    if (TERMINAL_EVENTS.has(type)) this.terminal = true
    if (!LIFECYCLE_EVENTS.has(type)) this.pastLifecycle = true
  }
}

/** Yields the object of each event in a complete stream's text. */
export function* parseServerSentEvents(text: string): Generator<Record<string, unknown>> {
  for (const block of text.split(EVENT_END)) {
    const event = readEvent(block)
    if (event) yield event
  }
}

function readEvent(text: string): Record<string, unknown> | undefined {
  const data = text
    .split(/\r?\n/)
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice('data:'.length).trimStart())
    .join('\n')
  if (!data || data === '[DONE]') return undefined
  const event = jsonOf(data)
  return typeof event === 'object' && event !== null ? (event as Record<string, unknown>) : undefined
}
