/*
 * Checks the scripted provider from the outside, with the AI SDK's clients for the three formats
 * and with plain `fetch`. A new provider is started for each test and stopped after it, so no
 * answers or requests carry over. The tests cover complete and streamed replies, a reply that is
 * held back until the client leaves, and scripted failures.
 */
import { createAnthropic } from '@ai-sdk/anthropic'
import { createOpenAI } from '@ai-sdk/openai'
import { generateText, streamText, tool, type LanguageModel } from 'ai'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { z } from 'zod'
import { startProvider, type Provider } from './start-provider.ts'

// The library doesn't know the test's models, and would print long warnings.
Object.assign(globalThis, { AI_SDK_LOG_WARNINGS: false })

let provider: Provider
beforeEach(async () => {
  provider = await startProvider()
})
afterEach(() => provider.stop())

const tools = { shell: tool({ description: 'Runs a command', inputSchema: z.object({ command: z.string() }) }) }
/**
 * These are functions because the address is only known once `beforeEach` has run, and each new
 * provider listens on a port that the system chooses.
 */
const MODELS: Record<string, () => LanguageModel> = {
  'chat completions': () => createOpenAI({ baseURL: `${provider.address}/v1`, apiKey: 'key' }).chat('model-small'),
  responses: () => createOpenAI({ baseURL: `${provider.address}/v1`, apiKey: 'key' }).responses('model-small'),
  messages: () => createAnthropic({ baseURL: `${provider.address}/v1`, apiKey: 'key' })('model-small'),
}
/**
 * The text has characters of two and three bytes, and the command has quotes that JSON escapes. A
 * stream that is cut at fixed byte positions is therefore a real test for the decoding.
 */
const REPLY = {
  parts: ['Größe: 3 €. ', { tool: 'shell', input: { command: 'ls -la "ü"' }, id: 'call_a' }],
  usage: { input: 100, output: 20, cachedInput: 40 },
}

test.each(Object.keys(MODELS))('%s arrive complete, streamed, and split anywhere', async (speech) => {
  const model = MODELS[speech]()
  // The answers are used in the order of the requests: first the whole reply, then the stream,
  // then the stream in pieces of 7 bytes.
  provider.answer(REPLY, REPLY, { ...REPLY, stream: { cutEvery: 7 } })
  const whole = await generateText({ model, prompt: 'Hello', tools })
  const streams = []
  for (const prompt of ['streamed', 'cut']) {
    const result = streamText({ model, prompt, tools })
    streams.push({ text: await result.text, calls: await result.toolCalls, usage: await result.usage, reason: await result.finishReason })
  }
  const told = { text: whole.text, calls: whole.toolCalls, usage: whole.usage, reason: whole.finishReason }
  for (const { text, calls, usage, reason } of [told, ...streams]) {
    expect(text.trim()).toBe('Größe: 3 €.')
    expect(calls).toMatchObject([{ toolCallId: 'call_a', toolName: 'shell', input: { command: 'ls -la "ü"' } }])
    expect([usage.inputTokens, usage.outputTokens, reason]).toEqual([100, 20, 'tool-calls'])
  }
  // The tool has to be in the body of all three requests, which also shows that the provider keeps
  // what it received.
  expect(provider.requests.map(({ text }) => text.includes('shell'))).toEqual([true, true, true])
})

test('a reply can be held back, and the provider notices who disconnects', async () => {
  const leaving = new AbortController()
  // The promise never settles, so "two" is never sent, and the stream can only end because the
  // client leaves.
  provider.answer({ parts: ['one ', new Promise(() => {}), 'two'] })
  const result = streamText({ model: MODELS.messages(), prompt: 'Hello', abortSignal: leaving.signal })
  let text = ''
  for await (const part of result.textStream) {
    text += part
    leaving.abort()
  }
  expect(text.trim()).toBe('one')
  // `ended` settles as "left" if the connection closes before the answer is finished. An answer
  // that was sent to its end would give "answered".
  expect(await (await provider.request(0)).ended).toBe('left')
})

test('failures arrive as they are scripted', async () => {
  const ask = () => fetch(`${provider.address}/v1/messages`, { method: 'POST', body: '{"stream":true}' })
  provider.answer(
    { status: 429, headers: { 'retry-after': '7' }, body: { error: 'slow down' } },
    { parts: ['a'], stream: { dropAt: 0 } },
    { parts: ['a'], stream: { dropAt: 30 } },
  )
  const refused = await ask()
  expect([refused.status, refused.headers.get('retry-after'), await refused.text()]).toEqual([429, '7', '{"error":"slow down"}'])
  // With `dropAt: 0`, the connection breaks before the headers are sent, so `fetch` itself fails.
  await expect(ask()).rejects.toThrow('fetch failed')
  const broken = await ask()
  // Here the headers and 30 bytes are sent first. `fetch` therefore succeeds, and only reading the
  // body fails.
  await expect(broken.text()).rejects.toThrow('terminated')
  expect((await ask()).status).toBe(500) // No reply was scripted.
})
