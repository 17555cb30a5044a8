/*
 * Checks the model clients from both sides: what they put into a request, and what they make of
 * replies that are odd, cut off or failing. No provider is contacted. Most stream tests pass a
 * `fetch` that returns a prepared body, run it through `streamText` and compare the text, calls
 * and errors that come out. The request tests call the repair functions directly or catch the body
 * that `fetch` was given. Small builders for messages and events are shared between the tests, and
 * some are declared below their first use, which works because test bodies run after the whole
 * module has loaded.
 */
import { setImmediate } from 'node:timers/promises'
import { createOpenAI } from '@ai-sdk/openai'
import { createXai } from '@ai-sdk/xai'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { classifyProviderError } from '@tesselwick/ai-gateway/lib/provider-failure/classify-provider-error.ts'
import { streamText } from 'ai'
import { expect, test } from 'vitest'
import { addLogTransport } from '../../base/logger.ts'
import { stabilizeCacheShape } from './cache-shape.ts'
import { withUserMessagesJoined } from './joined-messages.ts'
import { aiSDKForProviderConfig, getAISDKProviderInfo } from './client-maker.ts'
import { createMessagesSDK } from './messages.ts'
import { openCodeEndpoint } from './opencode.ts'
import { createOpenRouterSDK } from './openrouter.ts'
import { providerOptionsForModel } from './provider-options.ts'
import { effortBeside, resolveEffort } from './reasoning-effort.ts'
import { repairRequestInit } from './openai.ts'
import { repairTransform } from './repair-stream.ts'
import { installAISDKWarningLogger } from './warning-logger.ts'

// The first two rows differ only in a suffix yet use different endpoints, so a match on the prefix
// `grok-code` would break one of them. The last row sets the fallback for an unknown name: chat.
test.each([
  ['grok-code', 'chat'],
  ['grok-code-fast', 'responses'],
  ['grok-5', 'responses'],
  ['muse-spark-1', 'responses'],
  ['gpt-6', 'responses'],
  ['claude-sonnet-5', 'messages'],
  ['gemini-4', 'google'],
  ['model-of-tomorrow', 'chat'],
] as const)('OpenCode serves %s as %s', (id, endpoint) => {
  expect(openCodeEndpoint('opencode-zen', id)).toBe(endpoint)
})

/**
 * Messages go through JSON as in a real request, so the tests compare what is sent and not the
 * objects they started with.
 */
const withMessages = (...messages: object[]): RequestInit => ({ method: 'POST', body: JSON.stringify({ model: 'm', messages }) })
const messagesOf = (init: RequestInit | undefined) => (JSON.parse(init?.body as string) as { messages: unknown[] }).messages
const marker = { cache_control: { type: 'ephemeral' } }
const part = (text: string) => ({ text, type: 'text' })

test('messages with cache markers keep the same form, marked or not', () => {
  // Already in the final form, so it must come out as it went in.
  const marked = { role: 'user', content: [{ ...part('c'), ...marker }] }
  const given = withMessages(
    { role: 'system', content: 's' },
    { role: 'user', content: 'a' },
    { role: 'assistant', content: 'b', ...marker },
    { role: 'assistant', tool_calls: [], content: null, ...marker },
    marked,
  )
  // The user's `a` becomes a list although it has no marker, because another message in the body
  // has one. The marker of `b` moves from the message to its text. The assistant message with
  // `null` content has no text to carry the marker, so it stays on the message. The system message
  // isn't touched.
  expect(messagesOf(stabilizeCacheShape(given))).toEqual([
    { role: 'system', content: 's' },
    { role: 'user', content: [part('a')] },
    { role: 'assistant', content: [{ ...part('b'), ...marker }] },
    { role: 'assistant', tool_calls: [], content: null, ...marker },
    marked,
  ])
  const unmarked = withMessages({ role: 'user', content: 'a' })
  // `toBe` checks for the same object: without a marker in the body, the request isn't even
  // parsed.
  expect(stabilizeCacheShape(unmarked)).toBe(unmarked)
})

test('a server on this computer gets consecutive messages of the person as one', () => {
  const user = (content: unknown) => ({ role: 'user', content })
  const picture = { type: 'image_url', image_url: { url: 'data:' } }
  const text = (words: string) => ({ type: 'text', text: words })
  const system = { role: 'system', content: 'You help.' }
  const reply = { role: 'assistant', content: 'Hi' }
  // The reply in the middle separates two runs of user messages. The first holds two strings, the
  // second a list followed by a string, so both ways of joining are covered.
  const messages = [system, user('Hello'), user('a note'), reply, user([picture, text('Look')]), user('a note')]
  // Two strings are joined with a blank line. A string after a list becomes one more text part,
  // which keeps the picture in place.
  expect(withUserMessagesJoined({ model: 'm', messages })).toEqual({
    model: 'm',
    messages: [system, user('Hello\n\na note'), reply, user([picture, text('Look'), text('a note')])],
  })
})

test('the arguments of tool calls are sent as an object', () => {
  const calls = (...given: string[]) =>
    withMessages({ role: 'assistant', tool_calls: given.map((text) => ({ function: { arguments: text } })) })
  // `[1]` is valid JSON but no object, and `{"a":` is cut off. Both become `{}`, while the third
  // call in the same message keeps its arguments.
  expect(messagesOf(repairRequestInit(calls('[1]', '{"a":', '{"a":1}')))).toEqual(messagesOf(calls('{}', '{}', '{"a":1}')))
  // The spaces inside would be lost if the arguments were parsed and written again, so the same
  // object must come back.
  const whole = calls('{ "a": 1 }')
  expect(repairRequestInit(whole)).toBe(whole)
})

/**
 * Each piece stays a chunk of its own, so a test decides exactly where the reader sees a split.
 */
const streamOf = (pieces: Uint8Array<ArrayBuffer>[]) =>
  new ReadableStream<Uint8Array<ArrayBuffer>>({
    start(controller) {
      for (const piece of pieces) controller.enqueue(piece)
      controller.close()
    },
  })

test('stopping a reply from OpenRouter leaves no unhandled error', async () => {
  const unhandled: unknown[] = []
  const note = (reason: unknown) => unhandled.push(reason)
  process.on('unhandledRejection', note)
  const stop = new AbortController()
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      controller.enqueue(new TextEncoder().encode(`data: ${JSON.stringify({ choices: [{ delta: { content: 'Well' } }] })}\n\n`))
      // The body is never closed, only failed on abort, as happens with a real connection that is
      // cut by its signal.
      stop.signal.addEventListener('abort', () => controller.error(stop.signal.reason))
    },
  })
  const config = { id: AIProviderConfigIdSchema.parse('mine'), type: 'openrouter', apiKey: 'k', cacheIdentifier: 'mine' } as const
  const answer = async () => new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  const model = createOpenRouterSDK(config, 'http://127.0.0.1:1', answer).chat('m')
  const { stream } = streamText({ abortSignal: stop.signal, maxRetries: 0, model, onError: () => {}, prompt: 'Hi' })
  // Stops at the first word, so the abort arrives while the reply is still being read.
  for await (const { type } of stream) if (type === 'text-delta') stop.abort('person')
  // Node reports unhandled rejections only after the pending promise callbacks have run. Without
  // this wait, the listener would be gone before a late one could be noted.
  await setImmediate()
  process.off('unhandledRejection', note)
  expect(unhandled).toEqual([])
})

// The ends range from nothing at all to a complete event that lacks only the blank line after it.
// `message_delta` has already given the stop reason by then, so the text counts as finished in all
// three.
test.each([
  ['not of its end', ''],
  ['of half its end', 'event: message_stop\ndata: {"type":"mess'],
  ['of its end without a blank line', 'data: {"type":"message_stop"}'],
])('an Anthropic reply counts even if it contains something new, no usage and %s', async (_, end) => {
  // `weather` stands for an event type that the library doesn't know, and neither `message_start`
  // nor `message_delta` has a `usage` field.
  const body = events(
    { type: 'message_start', message: { role: 'assistant', content: [] } },
    { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
    { type: 'weather', is: 'fine' },
    { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'Hello' } },
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason: 'end_turn' } },
  )
  const answer = async () => new Response(body + end, { headers: { 'content-type': 'text/event-stream' } })
  const model = createMessagesSDK({ apiKey: 'k', baseURL: 'http://nas', fetch: answer }).languageModel('claude-sonnet-5')
  const failures: unknown[] = []
  const reply = streamText({ maxRetries: 0, model, onError: ({ error }) => void failures.push(error), prompt: 'Hi' })
  expect([await reply.text, await reply.finishReason, failures]).toEqual(['Hello', 'stop', []])
})

/**
 * The arguments stop inside a string, so they can't be parsed, and a call made from them would be
 * wrong.
 */
const begun = { index: 0, id: 'a', type: 'function', function: { name: 'write', arguments: '{"text":"On' } }
// The two kinds stream in different forms: OpenRouter sends chunks of chat completions, the
// gateway sends the model library's own stream parts. Each needs its own sample of a reply that
// has begun.
test.each([
  ['openrouter', [{ choices: [{ index: 0, delta: { tool_calls: [begun] } }] }]],
  [
    'vercel',
    [
      { type: 'text-start', id: '1' },
      { type: 'text-delta', id: '1', delta: 'On' },
    ],
  ],
] as const)('a reply of %s that ends in the middle has failed, and calls nothing', async (type, told) => {
  // The body closes normally in the middle of an event. The connection itself reports no error, so
  // the client has to notice the missing end.
  const answer = async () => new Response(`${events(...told)}data: {"ty`, { headers: { 'content-type': 'text/event-stream' } })
  const config = { id: AIProviderConfigIdSchema.parse('mine'), type, apiKey: 'k', cacheIdentifier: 'mine' }
  const model = (await aiSDKForProviderConfig(config, 'http://127.0.0.1:1', { fetch: answer }))('a/m')
  const failures: unknown[] = []
  const reply = streamText({ maxRetries: 0, model, onError: ({ error }) => void failures.push(error), prompt: 'Hi' })
  expect([await reply.finishReason, await reply.toolCalls]).toEqual(['error', []])
  // Comparing the whole list also checks that the break is reported exactly once. It has to be
  // classified as transient.
  expect(failures.map((failure) => classifyProviderError(failure).kind)).toEqual(['transient'])
})

test('a streamed reply is repaired in the same way wherever it is split', async () => {
  const chunk = (delta: object) => `data: ${JSON.stringify({ choices: [{ delta }] })}\n`
  const call = (index: number, rest: object = {}) => ({ tool_calls: [{ index, ...rest }] })
  // Lines that must pass byte for byte: a comment, data that isn't JSON, and JSON whose double
  // space would disappear if it were written again. The `ü` takes two bytes, so the smallest
  // chunks also split a character.
  const untouched = [': ping ü\n', 'data: not json\n', 'data:  {"spaced": 1}\n']
  const given = [
    chunk({ content: 7 }),
    chunk(call(0)),
    chunk(call(1)),
    chunk(call(0)),
    chunk(call(2, { id: 5 })),
    ...untouched,
    'data: [DONE]',
  ]
  // The number 7 becomes text. A call without an id gets one when its index first appears, but the
  // second chunk for index 0 gets none, since it continues the same call. The numeric id 5 becomes
  // a string. The last line has no line break and must still come out.
  const expected = [
    chunk({ content: '7' }),
    chunk(call(0, { id: 'call_0_0' })),
    chunk(call(1, { id: 'call_1_1' })),
    chunk(call(0)),
    chunk(call(2, { id: '5' })),
    ...untouched,
    'data: [DONE]',
  ].join('')
  const bytes = new TextEncoder().encode(given.join(''))
  // From single bytes up to the whole reply as one chunk; the output must be identical each time.
  for (const size of [1, 2, 3, 50, bytes.length]) {
    // Rounding up keeps the remainder: 101 bytes in pieces of 50 give three pieces, the last with
    // one byte.
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, index) => bytes.slice(index * size, (index + 1) * size))
    expect(await new Response(streamOf(pieces).pipeThrough(repairTransform())).text()).toBe(expected)
  }
})

/**
 * `finish_reason` comes last, so it is present in every chunk, as `null` until the end is given.
 */
const reply = (part: object, finish_reason: string | null = null) => ({ choices: [{ index: 0, ...part, finish_reason }] })
const events = (...list: object[]) => list.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')
const hello = events(reply({ delta: { content: 'Hello' } }))
/**
 * `given` is normally a string of JSON, but one case passes an object to imitate servers that send
 * the arguments unencoded.
 */
const lookWith = (given: unknown) => ({ tool_calls: [{ id: 'a', type: 'function', function: { name: 'look', arguments: given } }] })
// The expected strings are in the notation of the loop below: text as it is, a call as its name
// and input, an error after `! `. So `Hello! Out of memory` means that the word arrived first and
// the error followed, while a leading `!` means that no text came before it.
test.each([
  ['that gives no reason for the end', `${hello}data: [DONE]\n\n`, 'Hello'],
  ['without blank lines', `${hello}${events(reply({}, 'stop'))}data: [DONE]`.replaceAll('\n\n', '\n'), 'Hello'],
  ['with events that hold nothing', events({}) + hello + events({ usage: {} }, reply({}, 'stop')), 'Hello'],
  ['in one piece', JSON.stringify(reply({ message: { content: 'Hello' } }, 'stop'), null, 2), 'Hello'],
  ['with a call in one piece', JSON.stringify(reply({ message: { content: null, ...lookWith('{"at":1}') } })), 'look {"at":1}'],
  ['with arguments that are no text', events(reply({ delta: lookWith({ at: 1 }) }, 'tool_calls')), 'look {"at":1}'],
  ['that breaks off in an event', `${hello}data: {"choices":[{"de`, 'Hello! The provider ended its reply before it was complete.'],
  ['that fails in a word', hello + events({ error: 'Out of memory' }), 'Hello! Out of memory'],
  ['that fails without a field for it', events({ object: 'error', message: 'Too long', code: 400 }), '! Too long'],
  ['that fails in a line of its own', 'error: {"code":500,"message":"No slot"}\n\n', '! No slot'],
])('a reply %s can be read from the person’s own server', async (_, body, expected) => {
  const settings = { apiKey: 'k', baseURL: 'http://nas/v1', fetch: async () => new Response(body) }
  // Takes the library straight from the table, so neither the proxy's address nor the middleware
  // of `aiSDKForProviderConfig` is involved.
  const library = await getAISDKProviderInfo('openai-compatible').create(settings, 'openai-compatible')
  const model = library.languageModel('m')
  let read = ''
  for await (const part of streamText({ maxRetries: 0, model, onError: () => {}, prompt: 'Hi' }).stream) {
    if (part.type === 'text-delta') read += part.text
    if (part.type === 'tool-call') read += `${part.toolName} ${JSON.stringify(part.input)}`
    if (part.type === 'error') read += `! ${(part.error as Error).message}`
  }
  expect(read).toBe(expected)
})

// A missing level falls to the nearest one below: `high` becomes `medium`, sent as `mid`. A list
// of accepted efforts narrows this further to `low`, while an empty list restricts nothing. `none`
// turns into `low` where thinking is mandatory. Where no level fits, as for `none` without an
// entry or the unknown `utmost`, the result is `undefined`.
test.each([
  ['high', { low: 'low', medium: 'mid' }, [], false, 'mid'],
  ['high', { low: 'low', medium: 'mid' }, ['low'], false, 'low'],
  ['none', { none: 'none', low: 'low' }, ['none', 'low'], true, 'low'],
  ['none', { none: 'none', low: 'low' }, [], false, 'none'],
  ['none', { low: 'low' }, [], false, undefined],
  ['utmost', { low: 'low' }, [], false, undefined],
])('effort %s among %o, accepted %o, mandatory %s: %s', (effort, levels, efforts, mandatory, word) => {
  expect(resolveEffort({ effort, levels, reasoning: { efforts, mandatory } })).toBe(word)
})

test('what a request tells its provider depends on the model’s client', () => {
  const openAI = createOpenAI({ apiKey: 'k' })
  const reasoning = { efforts: ['low', 'high'], enabledByDefault: true, mandatory: false }
  const sealed = { include: ['reasoning.encrypted_content'], store: false }
  // A bare id doesn't tell which client will send the request, so no options are given.
  expect(providerOptionsForModel('gpt-6', { effort: 'high' })).toEqual({})
  // `max` is lowered to `high` here, where no `reasoning` describes the model.
  expect(providerOptionsForModel(openAI.responses('gpt-6'), { effort: 'max' })).toEqual({ openai: { ...sealed, reasoningEffort: 'high' } })
  // The same client and family, but for this model the chosen effort is left out and only the
  // sealed reasoning is requested.
  expect(providerOptionsForModel(openAI.responses('gpt-6-pro'), { effort: 'low' })).toEqual({ openai: sealed })
  expect(providerOptionsForModel(openAI.responses('gpt-4.1'), { effort: 'high' })).toEqual({ openai: { store: false } })
  // `medium` isn't among the accepted `low` and `high`, so the lower one is sent. With `reasoning`
  // given, the options also force reasoning and ask for a summary.
  expect(providerOptionsForModel(openAI.responses('openai/gpt-6'), { effort: 'medium', reasoning })).toEqual({
    openai: { ...sealed, reasoningEffort: 'low', forceReasoning: true, reasoningSummary: 'auto' },
  })
  // The same library through its chat client gets nothing, since these options belong to the
  // Responses API.
  expect(providerOptionsForModel(openAI.chat('gpt-4o'), { effort: 'high' })).toEqual({})
  expect(providerOptionsForModel(createXai({ apiKey: 'k' }).responses('grok-5'), {})).toEqual({ xai: { store: false } })
})

test('OpenRouter is told how much a model should think, and the app’s own platform isn’t', async () => {
  const reasoning = { efforts: ['low', 'high'], enabledByDefault: true, mandatory: false }
  async function told(type: 'openrouter' | 'tesselwick'): Promise<unknown> {
    const sent = Promise.withResolvers<unknown>()
    const fetch = async (_: unknown, init?: RequestInit) => {
      // The body is all that matters here. The 400 then ends the reply at once, and with no
      // retries the request is sent a single time.
      sent.resolve(JSON.parse(init?.body as string))
      return new Response('{}', { status: 400 })
    }
    const config = { id: AIProviderConfigIdSchema.parse('mine'), type, apiKey: 'k', cacheIdentifier: 'mine' } as const
    const model = (await aiSDKForProviderConfig(config, 'http://127.0.0.1:1', { fetch }))('anthropic/claude-sonnet-5')
    const providerOptions = providerOptionsForModel(model, { effort: 'high', reasoning })
    // The stream must be consumed for the request to go out; otherwise `sent` would stay pending
    // and the test would time out.
    await streamText({ maxRetries: 0, model, onError: () => {}, prompt: 'Hi', providerOptions }).consumeStream()
    return sent.promise
  }
  expect(await told('openrouter')).toMatchObject({ reasoning: { effort: 'high' } })
  expect(await told('tesselwick')).not.toHaveProperty('reasoning')
})

// The author alone doesn't decide: a model of `openai` gets no effort through `chatgpt-account`
// but `low` through `tesselwick`.
test.each([
  ['anthropic', 'openrouter', undefined],
  ['openai', 'chatgpt-account', undefined],
  ['openai', 'tesselwick', 'low'],
  ['google', 'google', 'low'],
])('a question beside a conversation with a model of %s through %s: effort %s', (author, provider, effort) => {
  expect(effortBeside({ author, params: { provider } } as AIGatewayModel)).toBe(effort)
})

test('a warning of the model library is logged once for each provider, without what it quotes', () => {
  const lines: unknown[] = []
  const stop = addLogTransport({ name: 'test', level: 'warn', write: ({ data }) => void lines.push(...data) })
  installAISDKWarningLogger()
  const log = globalThis.AI_SDK_LOG_WARNINGS
  if (typeof log !== 'function') throw new Error('No hook was installed')
  const warnings = [
    { type: 'other', message: 'skipped: a secret thought' },
    { type: 'unsupported', feature: 'topK', details: 'x' },
  ] as const
  // Three rounds of two warnings make six, but the second round for `a` repeats the first, so four
  // lines remain. The last round has neither provider nor model, which also leaves out the
  // brackets.
  for (const provider of ['a', 'a', undefined]) log({ warnings: [...warnings], provider, model: provider && 'm' })
  stop()
  // The hook is global and would otherwise stay installed for whatever runs next in this process.
  globalThis.AI_SDK_LOG_WARNINGS = undefined
  // Neither the message `skipped: a secret thought` nor the details `x` may appear: only the type
  // and the feature's name are logged.
  expect(lines).toEqual([
    'AI SDK warning (a / m): other',
    'AI SDK warning (a / m): unsupported feature topK',
    'AI SDK warning: other',
    'AI SDK warning: unsupported feature topK',
  ])
})
