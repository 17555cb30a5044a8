/*
 * Puts a settled reply into the responses format, as one object or as a list of server-sent
 * events. Each part that isn't a promise becomes an output item. The stream announces an item
 * empty, fills it with deltas, repeats it complete, and ends with the same response object that
 * the unstreamed form returns. Promises stay between the events as places to wait.
 */
import { isText, isThought, wordsOf, type SettledPart, type SettledReply, type Speech } from './reply.ts'

type Item = { type: string; id: string } & Record<string, unknown>

function itemOf(part: Exclude<SettledPart, Promise<unknown>>, id: string): Item {
  if (isText(part))
    return { type: 'message', id, status: 'completed', role: 'assistant', content: [{ type: 'output_text', text: part, annotations: [] }] }
  if (isThought(part)) return { type: 'reasoning', id, summary: [{ type: 'summary_text', text: part.thought }] }
  return {
    type: 'function_call',
    id,
    call_id: part.id,
    name: part.tool,
    arguments: JSON.stringify(part.input),
    status: 'completed',
  }
}

const isSaid = (part: SettledPart): part is Exclude<SettledPart, Promise<unknown>> => !(part instanceof Promise)
/**
 * The index is counted after the promises are filtered out, as `output_index` is in the stream.
 * For the parts "a", a promise and "b", the ids end in 0 and 1 in both forms, so the final
 * response names the same items as the events before it.
 */
const itemsOf = (reply: SettledReply) => reply.parts.filter(isSaid).map((part, index) => itemOf(part, `item_${reply.id}_${index}`))

/**
 * Until `isDone` is true, the status is "in_progress", and usage and the reason for an incomplete
 * reply stay null, even if the reply will stop early.
 */
function responseOf(reply: SettledReply, model: string, output: Item[], isDone: boolean) {
  const { usage, stop } = reply
  // Only "length" and "refused" make a response incomplete. "end" and "tools" leave this
  // undefined, which leads to "completed".
  const incomplete = stop === 'length' ? 'max_output_tokens' : stop === 'refused' ? 'content_filter' : undefined
  return {
    id: `resp_${reply.id}`,
    object: 'response',
    created_at: 1_700_000_000,
    status: !isDone ? 'in_progress' : incomplete ? 'incomplete' : 'completed',
    incomplete_details: isDone && incomplete ? { reason: incomplete } : null,
    error: null,
    model,
    output,
    usage: isDone
      ? {
          input_tokens: usage.input,
          input_tokens_details: { cached_tokens: usage.cachedInput },
          output_tokens: usage.output,
          output_tokens_details: { reasoning_tokens: usage.reasoning },
          total_tokens: usage.input + usage.output,
        }
      : null,
  }
}

export const responses: Speech = {
  whole: (reply, model) => responseOf(reply, model, itemsOf(reply), true),

  events(reply, model) {
    const events: (string | Promise<unknown>)[] = []
    // The sequence number is the length of the list before the event is added, so the first event
    // gets 0. Promises are in the same list and take up a number too.
    const tell = (type: string, rest: object) =>
      events.push(`event: ${type}\ndata: ${JSON.stringify({ type, sequence_number: events.length, ...rest })}\n\n`)
    tell('response.created', { response: responseOf(reply, model, [], false) })
    tell('response.in_progress', { response: responseOf(reply, model, [], false) })
    let output_index = 0
    for (const part of reply.parts) {
      if (!isSaid(part)) {
        events.push(part)
        continue
      }
      // Built once in its finished form. The "added" events override what isn't there yet, and
      // `response.output_item.done` sends it unchanged.
      const item = itemOf(part, `item_${reply.id}_${output_index}`)
      const at = { item_id: item.id, output_index }
      if (isText(part)) {
        tell('response.output_item.added', { output_index, item: { ...item, status: 'in_progress', content: [] } })
        // A message has a single content part, so its index is always 0. The same goes for the
        // summary of a thought below.
        const place = { ...at, content_index: 0 }
        tell('response.content_part.added', { ...place, part: { type: 'output_text', text: '', annotations: [] } })
        for (const delta of wordsOf(part)) tell('response.output_text.delta', { ...place, delta })
        tell('response.output_text.done', { ...place, text: part })
        tell('response.content_part.done', { ...place, part: { type: 'output_text', text: part, annotations: [] } })
      } else if (isThought(part)) {
        tell('response.output_item.added', { output_index, item: { ...item, summary: [] } })
        const place = { ...at, summary_index: 0 }
        tell('response.reasoning_summary_part.added', { ...place, part: { type: 'summary_text', text: '' } })
        for (const delta of wordsOf(part.thought)) tell('response.reasoning_summary_text.delta', { ...place, delta })
        tell('response.reasoning_summary_text.done', { ...place, text: part.thought })
        tell('response.reasoning_summary_part.done', { ...place, part: { type: 'summary_text', text: part.thought } })
      } else {
        tell('response.output_item.added', { output_index, item: { ...item, status: 'in_progress', arguments: '' } })
        // Splits the same JSON text that `itemOf` puts into `arguments`, so the joined deltas
        // equal the text in the "done" event.
        for (const delta of wordsOf(JSON.stringify(part.input))) tell('response.function_call_arguments.delta', { ...at, delta })
        tell('response.function_call_arguments.done', { ...at, arguments: item.arguments })
      }
      tell('response.output_item.done', { output_index, item })
      output_index++
    }
    const response = responseOf(reply, model, itemsOf(reply), true)
    // The name of the last event has to agree with the status inside it: a reply that stopped at
    // "length" ends with `response.incomplete`.
    tell(response.status === 'incomplete' ? 'response.incomplete' : 'response.completed', { response })
    return events
  },
}
