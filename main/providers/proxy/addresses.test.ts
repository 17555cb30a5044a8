import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { expect, test } from 'vitest'
import { apiURL, internalURL, openAICompatibleURL, readInternalURL } from './addresses.ts'
import { rewriteChatGPTAccountResponsesBody } from './chatgpt-account.ts'
import { setProviderAuthHeaders, withoutKeys } from './headers.ts'

test.each<[AIProviderType, string, string]>([
  ['anthropic', '/messages', '/v1/messages'],
  ['anthropic', '/v1/messages', '/v1/messages'],
  ['openai', '/responses', '/v1/responses'],
  ['tesselwick', '/chat/completions', '/v1/chat/completions'],
  ['openrouter', '/chat/completions', '/v1/chat/completions'],
  ['openrouter', '/alpha/decisions', '/alpha/decisions'],
  ['google', '/v1beta/models', '/models'],
  ['google', '/models/x:generateContent', '/models/x:generateContent'],
  ['minimax', '/chat/completions', '/chat/completions'],
  ['vercel', '/language-model', '/v4/ai/language-model'],
  ['groq', '/models', '/models'],
])('%s serves %s at %s', (type, path, address) => {
  expect(apiURL({ config: { type, baseURL: 'https://host/' }, path })).toBe(`https://host${address}`)
})

test.each([
  ['https://host', 'https://host/v1/models'],
  ['https://host/openai/v1/', 'https://host/openai/v1/models'],
  ['https://host/api/v3', 'https://host/api/v3/models'],
  ['https://host/v1beta/openai', 'https://host/v1beta/openai/models'],
  ['https://host/openai', 'https://host/openai/v1/models'],
])('an OpenAI-compatible server at %s lists its models at %s', (baseURL, address) => {
  expect(openAICompatibleURL({ config: { type: 'openai-compatible', baseURL }, path: '/models' })).toBe(address)
})

test('MiniMax’s messages are next to its other paths', () => {
  const config = { type: 'minimax', baseURL: 'https://host/v1' } as const
  expect(apiURL({ config, path: '/messages' })).toBe('https://host/anthropic/v1/messages')
  expect(apiURL({ config, path: '/chat/completions' })).toBe('https://host/v1/chat/completions')
})

test('an internal address identifies its connection, whatever characters the id contains', () => {
  const config = { id: 'a/b ü?' } as AIProviderConfig
  const url = `${internalURL({ config, workspaceServerURL: 'http://127.0.0.1:1' })}/models/x%2Fy?alt=sse`
  expect(readInternalURL(url)).toEqual({ id: config.id, path: '/models/x%2Fy', query: '?alt=sse' })
})

test.each<[AIProviderType, string, Record<string, string>]>([
  ['anthropic', 'k', { 'anthropic-version': '2023-06-01', 'x-api-key': 'k' }],
  ['google', 'k', { 'x-goog-api-key': 'k' }],
  ['minimax', 'k', { authorization: 'Bearer k', 'x-api-key': 'k' }],
  ['opencode-zen', 'k', { authorization: 'Bearer k', 'x-api-key': 'k', 'x-goog-api-key': 'k' }],
  ['groq', ' k\n', { authorization: 'Bearer k' }],
  ['ollama', 'NOT_NEEDED', {}],
  ['openai-compatible', '', {}],
])('%s gets its key and no other', (type, apiKey, expected) => {
  const headers = new Headers({ authorization: 'Bearer internal', 'x-api-key': 'internal', 'x-goog-api-key': 'internal' })
  setProviderAuthHeaders(headers, { type, apiKey })
  expect(Object.fromEntries(headers)).toEqual(expected)
})

test('a quoted key is removed from a refusal, but not a word that only looks like one', async () => {
  const read = (key: string) =>
    withoutKeys(new Response(`{"error":"none für ${key}"}`, { status: 401 }), new Headers({ authorization: `Bearer ${key}` })).text()
  expect(await read('sk-1234567890')).toBe('{"error":"none für ***"}')
  expect(await read('none')).toBe('{"error":"none für none"}')
})

test('a ChatGPT account gets requests in its own format', () => {
  const input = [
    { role: 'system', content: 'x' },
    { role: 'user', content: 'y' },
    { type: 'function_call', role: 'system' },
  ]
  const given = { model: 'm', input, max_output_tokens: 5, store: true, temperature: 1 }
  expect(rewriteChatGPTAccountResponsesBody(given, { sessionId: 's' })).toEqual({
    body: {
      model: 'm',
      input: [{ role: 'developer', content: 'x' }, input[1], input[2]],
      store: false,
      stream: true,
      prompt_cache_key: 's',
    },
    streamed: false,
  })
  const keyed = rewriteChatGPTAccountResponsesBody({ stream: true, prompt_cache_key: 'own' }, { sessionId: 's' })
  expect(keyed).toEqual({ body: { store: false, stream: true, prompt_cache_key: 'own' }, streamed: true })
})
