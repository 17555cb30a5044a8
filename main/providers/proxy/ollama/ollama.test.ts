/*
 * Runs the real AI SDK client against a small local server that imitates Ollama, so that both
 * conversions and the choice of the window are tested over HTTP. A test gives the server its
 * answer lines and the window sizes it reports, then starts `streamText` with the returned model.
 * The client's fetch is replaced by `sendToOllama` and the two functions wrapped around it. What
 * reaches the chat endpoint is collected in `asked`, which tests compare after the reply has
 * ended.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { reportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import { jsonSchema, streamText, tool, type ModelMessage } from 'ai'
import { expect, onTestFinished, test } from 'vitest'
import { withOwnStatus } from '../refused-with-success.ts'
import { wholeAnswer } from '../whole-answer.ts'
import { sendToOllama } from './send-to-ollama.ts'

type Body = { messages: object[]; options: { num_ctx: number }; [field: string]: unknown }

/** A server that answers like Ollama, with a model that is already loaded with a window of `loaded` tokens. */
async function startOllama({ lines, loaded, most = 131_072 }: { lines: object[]; loaded?: number; most?: number }) {
  const asked: Body[] = []
  const server = createServer((request, response) => {
    void (async () => {
      const body = await text(request)
      if (request.url === '/api/show')
        return response.end(JSON.stringify({ model_info: { 'llama.context_length': most }, parameters: 'stop "x"' }))
      // The name has a tag that the client's `small` lacks, so `windowFor` must match it with
      // `:latest` added.
      if (request.url === '/api/ps')
        return response.end(JSON.stringify({ models: loaded ? [{ name: 'small:latest', context_length: loaded }] : [] }))
      // A request sent on unconverted would ask for another path and fail here instead of passing
      // unnoticed.
      if (request.url !== '/api/chat') return response.writeHead(404).end()
      asked.push(JSON.parse(body) as Body)
      // The pieces end in the middle of lines.
      const whole = lines.map((line) => `${JSON.stringify(line)}\n`).join('')
      // The first 30 characters end inside the first line, and the pause lets the rest arrive
      // separately, so the line has to be put together again.
      response.write(whole.slice(0, 30))
      setTimeout(() => response.end(whole.slice(30)), 20)
    })()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const config = { id: baseURL, type: 'ollama', baseURL, apiKey: 'NOT_NEEDED', cacheIdentifier: '' } as unknown as AIProviderConfig
  const send = (async (url: string, { body, headers }: RequestInit) =>
    wholeAnswer(
      await withOwnStatus(await sendToOllama(config, body as string, { url, method: 'POST', headers: new Headers(headers) })),
    )) as typeof fetch
  // `includeUsage` adds `stream_options` to the request, which the strict schema must accept.
  const client = createOpenAICompatible({ baseURL, name: 'ollama', fetch: send, includeUsage: true })
  return { asked, config, model: client.chatModel('small') }
}

const done = { message: { role: 'assistant', content: '' }, done: true, done_reason: 'stop', prompt_eval_count: 6500, eval_count: 7 }
/**
 * Without an `execute` function, the SDK stops at the call and doesn't send a second request.
 */
const read = tool({ inputSchema: jsonSchema<{ path: string }>({ type: 'object', properties: { path: { type: 'string' } } }) })

test('Ollama reads the whole first request, and calls tools as before', async () => {
  const call = { function: { name: 'read', arguments: { path: 'b.txt' } } }
  const { asked, config, model } = await startOllama({
    lines: [
      { message: { role: 'assistant', content: '', thinking: 'Hm' }, done: false },
      { message: { role: 'assistant', content: 'I löok' }, done: false },
      { message: { role: 'assistant', content: '', tool_calls: [call] }, done: false },
      done,
    ],
  })
  const messages: ModelMessage[] = [
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Compare' },
        { type: 'file', data: 'AAAA', mediaType: 'image/png' },
      ],
    },
    { role: 'assistant', content: [{ type: 'tool-call', toolCallId: 'one', toolName: 'read', input: { path: 'a.txt' } }] },
    { role: 'tool', content: [{ type: 'tool-result', toolCallId: 'one', toolName: 'read', output: { type: 'text', value: 'A' } }] },
  ]
  const reply = streamText({ model, messages, tools: { read } })
  expect(await reply.text).toBe('I löok')
  expect(await reply.reasoningText).toBe('Hm')
  expect(await reply.toolCalls).toMatchObject([{ toolName: 'read', input: { path: 'b.txt' } }])
  // The last line says "stop", but a call came before it.
  expect(await reply.finishReason).toBe('tool-calls')
  expect((await reply.usage).inputTokens).toBe(6500)
  expect(asked).toMatchObject([
    {
      model: 'small',
      options: { num_ctx: 16_384 },
      messages: [
        { role: 'user', content: 'Compare', images: ['AAAA'] },
        { role: 'assistant', tool_calls: [{ function: { name: 'read', arguments: { path: 'a.txt' } } }] },
        { role: 'tool', content: 'A', tool_name: 'read' },
      ],
      tools: [{ type: 'function', function: { name: 'read' } }],
    },
  ])
  expect(
    reportedContextLength({
      params: { provider: 'ollama', providerConfigId: config.id },
      providerId: 'small' as AIGatewayModel['providerId'],
    }),
  ).toBe(32_768)
})

// A prompt of 60,000 letters needs about 60,000 / 3 + 4,096 = 24,096 tokens, so 16,384 is doubled
// once. One of 300,000 needs about 104,096 and stops at the largest window: 32,768, or the 65,536
// that is already loaded. The loaded 4,096 is below the 7,430 or so that 10,000 letters need.
test.each([
  ['grows with the chat', 60_000, {}, 32_768],
  ['has its limit', 300_000, {}, 32_768],
  ['is no larger than the model’s', 60_000, { most: 8192 }, 8192],
  ['stays as the person has set it', 300_000, { loaded: 65_536 }, 65_536],
  ['isn’t kept if it is too small', 10_000, { loaded: 4096 }, 16_384],
])('the window %s', async (_, length, server, window) => {
  const { asked, model } = await startOllama({ lines: [done], ...server })
  await streamText({ model, prompt: 'x'.repeat(length) }).finishReason
  expect(asked[0].options.num_ctx).toBe(window)
})

// Each character has three bytes, which gives 20,000 + 4,096 tokens and a window of 32,768.
// Counting characters instead of bytes would give about 10,763 and a window of 16,384, too small
// for the text.
test('the window holds a text whose characters are tokens of their own', async () => {
  const { asked, model } = await startOllama({ lines: [done] })
  await streamText({ model, prompt: '字'.repeat(20_000) }).finishReason
  expect(asked[0].options.num_ctx).toBeGreaterThan(20_000)
})

test('an error in the middle of a reply, and a reply that ends too early, are failures', async () => {
  const begun = { message: { content: 'On' }, done: false }
  const errors: unknown[] = []
  // The first server reports an error after some text. The second ends its response without a line
  // whose `done` is true, so no finish reason arrives.
  for (const lines of [[begun, { error: 'model requires more system memory' }], [begun]]) {
    const { model } = await startOllama({ lines })
    const reply = streamText({ model, prompt: 'Hi', onError: ({ error }) => void errors.push(error) })
    expect(await reply.finishReason).not.toBe('stop')
  }
  expect(JSON.stringify(errors)).toContain('more system memory')
})
