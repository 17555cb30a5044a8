/*
 * Puts a settled reply into the messages format, as one JSON object or as a list of server-sent
 * events. Both forms build their blocks and token counts with the same helpers, so the pieces of a
 * stream add up to the content of the whole message. A promise is left out of the whole message,
 * but keeps its place between the events, where the sender waits for it.
 */
import { isText, isThought, isToolCall, wordsOf, type SettledPart, type SettledReply, type Speech } from './reply.ts'

const STOP = { end: 'end_turn', tools: 'tool_use', length: 'max_tokens', refused: 'refusal' } as const

type Said = Exclude<SettledPart, Promise<unknown>>
const isSaid = (part: SettledPart): part is Said => !(part instanceof Promise)

function blockOf(part: Said) {
  if (isText(part)) return { type: 'text', text: part }
  if (isThought(part)) return { type: 'thinking', thinking: part.thought, signature: 'signed' }
  return { type: 'tool_use', id: part.id, name: part.tool, input: part.input }
}

/**
 * `usage.input` includes the cached tokens, but `input_tokens` doesn't. With 100 input tokens, 40
 * of them cached, this gives 60 and 40, which a client adds up to 100 again.
 */
const usageOf = ({ usage }: SettledReply) => ({
  input_tokens: usage.input - usage.cachedInput,
  cache_creation_input_tokens: 0,
  cache_read_input_tokens: usage.cachedInput,
  output_tokens: usage.output,
})

const messageOf = (reply: SettledReply, model: string) => ({
  id: `msg_${reply.id}`,
  type: 'message',
  role: 'assistant',
  model,
  content: reply.parts.filter(isSaid).map(blockOf),
  stop_reason: STOP[reply.stop],
  stop_sequence: null,
  usage: usageOf(reply),
})

export const messages: Speech = {
  whole: messageOf,

  events(reply, model) {
    const events: (string | Promise<unknown>)[] = []
    const tell = (type: string, rest: object = {}) => events.push(`event: ${type}\ndata: ${JSON.stringify({ type, ...rest })}\n\n`)
    // The message starts with a provisional output count. The real one follows in `message_delta`.
    const usage = { ...usageOf(reply), output_tokens: 1 }
    tell('message_start', { message: { ...messageOf(reply, model), content: [], stop_reason: null, usage } })
    tell('ping')
    // Counts blocks, not parts: a promise doesn't raise it, so the indexes have no gaps.
    let index = 0
    for (const part of reply.parts) {
      if (!isSaid(part)) {
        events.push(part)
        continue
      }
      // The start event sends this block emptied, because the deltas bring its content piece by
      // piece.
      const block = blockOf(part)
      const grow = (delta: object) => tell('content_block_delta', { index, delta })
      if (isText(part)) {
        tell('content_block_start', { index, content_block: { ...block, text: '' } })
        for (const text of wordsOf(part)) grow({ type: 'text_delta', text })
      } else if (isThought(part)) {
        tell('content_block_start', { index, content_block: { ...block, thinking: '', signature: '' } })
        for (const thinking of wordsOf(part.thought)) grow({ type: 'thinking_delta', thinking })
        grow({ type: 'signature_delta', signature: 'signed' })
      } else if (isToolCall(part)) {
        tell('content_block_start', { index, content_block: { ...block, input: {} } })
        // The pieces are cut at spaces and aren't valid JSON by themselves. A client has to join
        // them before it parses them.
        for (const partial_json of wordsOf(JSON.stringify(part.input))) grow({ type: 'input_json_delta', partial_json })
      }
      tell('content_block_stop', { index })
      index++
    }
    tell('message_delta', { delta: { stop_reason: STOP[reply.stop], stop_sequence: null }, usage: { output_tokens: reply.usage.output } })
    tell('message_stop')
    return events
  },
}
