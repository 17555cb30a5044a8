import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { STREAM_ENDED_EARLY_CODE, STREAM_ENDED_EARLY_MESSAGE } from '../proxy/responses-stream.ts'
import { changeLines } from './change-lines.ts'

/** Replaces the finish reason that some servers omit. The client accepts any word, even an unknown one. */
const UNNAMED_REASON = 'unnamed'

/** The error event for a reply that ends early, since some clients don't notice that themselves. */
export const ENDED_EARLY = { error: { code: STREAM_ENDED_EARLY_CODE, message: STREAM_ENDED_EARLY_MESSAGE } }

/**
 * Converts streamed chat completions to the form that the client reads. Servers that people run themselves report failures and the end of a
 * reply in their own ways, and some send the reply in one piece.
 */
export function withReadableReplies(send: typeof fetch = fetch): typeof fetch {
  return async (input, init) => {
    const response = await send(input, init)
    const isStreamed = typeof init?.body === 'string' && init.body.includes('"stream":true')
    return isStreamed && response.ok && response.body ? new Response(response.body.pipeThrough(readableReply()), response) : response
  }
}

function readableReply(): TransformStream<Uint8Array, Uint8Array> {
  let isBegun = false
  let saysWhyItEnds = false
  /** The lines of a reply that came in one piece. */
  const whole: string[] = []

  const change = (line: string, isOpen: boolean): string => {
    if (whole.length || (!isBegun && line.trimStart().startsWith('{'))) {
      whole.push(line)
      return ''
    }
    isBegun ||= line.trim() !== ''
    const [, name, data = ''] = /^(data|error):(.*)$/s.exec(line) ?? []
    if (!name) return line
    if (data.trim() === '[DONE]') {
      const end = saysWhyItEnds ? '' : eventOf({ choices: [{ index: 0, delta: {}, finish_reason: UNNAMED_REASON }] })
      saysWhyItEnds = true
      return end + line
    }
    const value = jsonOf(data)
    if (!isRecord(value)) return isOpen ? '' : line
    const event = readable(name === 'error' ? { error: value } : value)
    saysWhyItEnds ||= 'error' in event || event.choices.some((choice) => isRecord(choice) && Boolean(choice.finish_reason))
    return eventOf(event)
  }
  return changeLines(change, () => {
    if (whole.length) return eventOf(inOnePiece(jsonOf(whole.join('\n'))))
    return saysWhyItEnds ? '' : eventOf(ENDED_EARLY)
  })
}

type Readable = { choices: unknown[] } | { error: object }

/** Includes the blank line that ends an event, which some servers omit. */
const eventOf = (event: Readable) => `data: ${JSON.stringify(event)}\n\n`

function readable({ error, ...event }: Record<string, unknown>): Readable {
  const { choices, message, object } = event
  const isFailure = object === 'error' || (typeof message === 'string' && !choices)
  const failure = error || (isFailure && event)
  if (failure) return { error: isRecord(failure) && typeof failure.message === 'string' ? failure : { message: wordsOf(failure) } }
  const list: unknown[] = Array.isArray(choices) ? choices : []
  for (const choice of list) if (isRecord(choice) && isRecord(choice.delta)) writeOutArguments(choice.delta)
  return { ...event, choices: list }
}

const wordsOf = (failure: unknown) => (typeof failure === 'string' ? failure : JSON.stringify(failure))

/** A call's arguments must be a JSON string. */
function writeOutArguments({ tool_calls: calls }: Record<string, unknown>) {
  for (const call of Array.isArray(calls) ? (calls as unknown[]) : []) {
    const called = isRecord(call) && call.function
    if (isRecord(called) && isRecord(called.arguments)) called.arguments = JSON.stringify(called.arguments)
  }
}

/** Converts a complete reply to a stream's single event. */
function inOnePiece(reply: unknown): Readable {
  if (!isRecord(reply)) return { choices: [] }
  const choices = Array.isArray(reply.choices) ? reply.choices.filter(isRecord) : undefined
  const streamed = choices?.map(({ finish_reason: reason, index, message }) => ({
    index,
    delta: message,
    finish_reason: reason ?? UNNAMED_REASON,
  }))
  return readable({ ...reply, choices: streamed })
}
