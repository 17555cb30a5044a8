/*
 * Translates between the OpenAI-style chat request that a client sends and the body and answer
 * lines of Ollama's own chat API. A request is first checked by `readChatRequest`, and `toOllama`
 * takes just what passed. For the reply, `createAnswerReader` makes a function that is given one
 * JSON line at a time. That function remembers the reply's id and its count of tool calls, so each
 * reply needs a new one, and its lines must come in order.
 */
import { randomUUID } from 'node:crypto'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'

// Ollama takes the size of the window only in its own chat format. This converts to it and back.

const PartSchema = z.union([
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({ type: z.literal('image_url'), image_url: z.object({ url: z.string().regex(/^data:[^,]*;base64,/) }) }),
])
/**
 * Here the arguments are JSON in a string, while Ollama uses an object, so they are parsed on the
 * way there and serialized on the way back.
 */
const CallSchema = z.object({ id: z.string().optional(), function: z.object({ name: z.string(), arguments: z.string() }) })
/**
 * Unknown fields of a message are dropped, while an unknown field of the request itself refuses
 * it. A picture given by a web address fails the pattern for data URLs, and then the whole request
 * isn't converted.
 */
const MessageSchema = z.object({
  role: z.string(),
  content: z.union([z.string(), z.array(PartSchema)]).nullish(),
  reasoning_content: z.string().nullish(),
  tool_calls: z.array(CallSchema).nullish(),
  tool_call_id: z.string().optional(),
})
/** Only what the app's model clients send. A request with anything else isn't converted. */
const RequestSchema = z.strictObject({
  model: z.string(),
  messages: z.array(MessageSchema),
  stream: z.boolean().default(false),
  stream_options: z.unknown().optional(),
  tools: z.array(z.unknown()).optional(),
  tool_choice: z.literal('auto').optional(),
  reasoning_effort: z.string().optional(),
  max_tokens: z.number().optional(),
  temperature: z.number().optional(),
  top_p: z.number().optional(),
})
export type ChatRequest = z.infer<typeof RequestSchema>

export const readChatRequest = (text: string): ChatRequest | undefined => RequestSchema.safeParse(jsonOf(text)).data

export function toOllama(
  { max_tokens, messages, model, reasoning_effort, stream, temperature, tools, top_p }: ChatRequest,
  window: number,
) {
  // A tool's result names its call by id alone, but Ollama is also given the tool's name, so it is
  // looked up among the calls of all messages.
  const names = new Map(messages.flatMap(({ tool_calls }) => (tool_calls ?? []).map((call) => [call.id, call.function.name] as const)))
  return {
    model,
    stream,
    ...(tools && { tools }),
    ...(reasoning_effort && { think: reasoning_effort === 'none' ? false : reasoning_effort }),
    options: { num_ctx: window, num_predict: max_tokens, temperature, top_p },
    messages: messages.map(({ content, reasoning_content, role, tool_call_id, tool_calls }) => {
      const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : (content ?? [])
      // `data:image/png;base64,AAAA` becomes `AAAA`.
      const images = parts.flatMap((part) => (part.type === 'image_url' ? [part.image_url.url.replace(/^[^,]*,/, '')] : []))
      // A length of 0 spreads to nothing, which leaves the field out.
      return {
        role,
        content: parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n\n'),
        ...(images.length && { images }),
        ...(reasoning_content && { thinking: reasoning_content }),
        ...(tool_calls?.length && {
          tool_calls: tool_calls.map(({ function: { arguments: input, name }, id }) => ({
            id,
            function: { name, arguments: jsonOf(input) ?? {} },
          })),
        }),
        ...(tool_call_id && { tool_call_id, tool_name: names.get(tool_call_id) }),
      }
    }),
  }
}

const AnswerSchema = z.object({
  error: z.string().optional(),
  message: z
    .object({
      content: z.string().default(''),
      thinking: z.string().optional(),
      tool_calls: z
        .array(z.object({ id: z.string().optional(), function: z.object({ name: z.string(), arguments: z.unknown() }) }))
        .nullish(),
    })
    .optional(),
  done: z.boolean().default(false),
  done_reason: z.string().optional(),
  prompt_eval_count: z.number().default(0),
  eval_count: z.number().default(0),
})
type Answer = z.infer<typeof AnswerSchema>

/** Converts the lines of one answer. `key` is "delta" for the pieces of a stream, and "message" for a whole answer. */
export function createAnswerReader(model: string, key: 'delta' | 'message') {
  const head = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model }
  // Counts over all lines of the reply, so that calls on separate lines get the indexes 0 and 1.
  // The last line needs the count too.
  let calls = 0
  return (line: string): object | undefined => {
    const read = AnswerSchema.safeParse(jsonOf(line))
    if (!read.success) return { error: { message: 'Ollama’s answer can’t be read' } }
    const { done, error, message } = read.data
    if (error !== undefined) return { error: { message: error } }
    const made = (message?.tool_calls ?? []).map(({ function: { arguments: input, name }, id = `call_${randomUUID()}` }) => ({
      index: calls++,
      id,
      type: 'function',
      function: { name, arguments: JSON.stringify(input ?? {}) },
    }))
    const said = {
      role: 'assistant',
      content: message?.content ?? '',
      ...(message?.thinking && { reasoning_content: message.thinking }),
      ...(made.length && { tool_calls: made }),
    }
    // If a call came on an earlier line and the last line says "stop", the reason is still
    // "tool_calls", because `calls` is 1 by then. Lines before the last carry null.
    const choice = { index: 0, [key]: said, finish_reason: done ? (calls ? 'tool_calls' : (read.data.done_reason ?? 'stop')) : null }
    return { ...head, choices: [choice], ...(done && { usage: usageOf(read.data) }) }
  }
}

const usageOf = ({ eval_count: output, prompt_eval_count: input }: Answer) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
})
