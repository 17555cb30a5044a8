/*
 * Holds the expected traffic of each kind of connection as plain data: what the connection is set
 * up with, which addresses are requested for its model list and for a chat, and which headers then
 * carry the key. The tests next to it run once per row and compare addresses and header names
 * exactly. Small builders fill in rows of the same shape, and a row overrides what differs by
 * naming it after the spread. Some tests pick a row by type or position, so the order counts.
 */
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'

/** One kind of connection: where its key is sent, and what the provider answers. */
export type Kind = {
  /**
   * Tests that look up a type with `find` get its first row, so rows of one type can't be swapped
   * freely.
   */
  type: AIProviderType
  /** Distinguishes two rows of the same kind. */
  as?: string
  baseURL?: string
  /** The connection of a sign-in, which can't be added with a form. */
  isAccount?: true
  /** The headers that contain the key. */
  auth: ('authorization' | 'x-api-key' | 'x-goog-api-key')[]
  /**
   * Compared as a whole, so a query such as `?limit=1000` belongs to it.
   */
  list: string
  /** The listed model, and the address for chatting with it. */
  model: string
  /**
   * The test takes the scheme for `list` from here too, so both need the same one. The model can
   * decide the address: the two `openrouter` rows share a list, but one chats at
   * `/chat/completions` and the other at `/responses`.
   */
  chat: string
  /** The model list, if it isn't in the format of OpenAI or Anthropic. */
  answer?: object
}

/**
 * In each `auth`, names are in lower case and alphabetical order, because the test sorts the names
 * it finds before comparing.
 */
const bearer: Kind['auth'] = ['authorization']
/**
 * Only the id and the name vary: `openai/gpt-6` is listed as `Maker: openai/gpt-6`.
 */
const openRouterEntry = (id: string) => ({
  id,
  name: `Maker: ${id}`,
  created: 1_700_000_000,
  context_length: 200_000,
  architecture: { input_modalities: ['text'], output_modalities: ['text'] },
  supported_parameters: ['tools'],
  pricing: { prompt: '0.000003', completion: '0.000015' },
})
/**
 * Makes the answer and the expected model from one id, so that they can't drift apart.
 */
const openRouterList = (id: string) => ({ answer: { data: [openRouterEntry(id)] }, model: id })
/**
 * Spread into the `x-ai` and the `grok-account` row, so an edit changes what both expect.
 */
const xAIList = { answer: { models: [{ id: 'grok-5', created: 1_700_000_000 }] }, model: 'grok-5' }
/** A server with chat completions, with and without a key. */
const server = (type: AIProviderType, base: string, chat = `${base}/chat/completions`): Kind => ({
  type,
  auth: bearer,
  list: `${base}/models`,
  model: 'model-small',
  chat,
})
/**
 * `auth` has to follow the spread, or the header from `server` would win. While it's empty, the
 * test connects with `NOT_NEEDED` and expects its key in no header.
 */
const local = (type: AIProviderType, base: string): Kind => ({ ...server(type, base), auth: [] })

export const KINDS: Kind[] = [
  {
    type: 'anthropic',
    auth: ['x-api-key'],
    list: 'https://api.anthropic.com/v1/models?limit=1000',
    model: 'claude-sonnet-5-20260101',
    chat: 'https://api.anthropic.com/v1/messages',
  },
  {
    type: 'openai',
    auth: bearer,
    list: 'https://api.openai.com/v1/models',
    model: 'gpt-6',
    chat: 'https://api.openai.com/v1/responses',
  },
  {
    type: 'openai',
    as: 'at an address with its version',
    baseURL: 'https://proxy.test/v1',
    auth: bearer,
    list: 'https://proxy.test/v1/models',
    model: 'gpt-6',
    chat: 'https://proxy.test/v1/responses',
  },
  {
    type: 'google',
    auth: ['x-goog-api-key'],
    list: 'https://generativelanguage.googleapis.com/v1beta/models?pageSize=1000',
    answer: { models: [{ name: 'models/gemini-4', displayName: 'Gemini 4', inputTokenLimit: 1_000_000 }] },
    model: 'models/gemini-4',
    chat: 'https://generativelanguage.googleapis.com/v1beta/models/gemini-4:streamGenerateContent?alt=sse',
  },
  { type: 'x-ai', auth: bearer, list: 'https://api.x.ai/v1/language-models', ...xAIList, chat: 'https://api.x.ai/v1/responses' },
  {
    type: 'openrouter',
    auth: bearer,
    list: 'https://openrouter.ai/api/v1/models',
    ...openRouterList('anthropic/claude-sonnet-5'),
    chat: 'https://openrouter.ai/api/v1/chat/completions',
  },
  {
    type: 'openrouter',
    as: 'with a model that keeps its reasoning',
    auth: bearer,
    list: 'https://openrouter.ai/api/v1/models',
    ...openRouterList('openai/gpt-6'),
    chat: 'https://openrouter.ai/api/v1/responses',
  },
  {
    type: 'vercel',
    auth: bearer,
    list: 'https://ai-gateway.vercel.sh/v4/ai/config',
    answer: {
      models: [
        {
          id: 'maker/model-5',
          name: 'Model 5',
          modelType: 'language',
          specification: { specificationVersion: 'v4', provider: 'maker', modelId: 'model-5' },
        },
      ],
    },
    model: 'maker/model-5',
    chat: 'https://ai-gateway.vercel.sh/v4/ai/language-model',
  },
  {
    type: 'opencode-go',
    auth: ['authorization', 'x-api-key', 'x-goog-api-key'],
    list: 'https://opencode.ai/zen/go/v1/models',
    model: 'kimi-k3',
    chat: 'https://opencode.ai/zen/go/v1/chat/completions',
  },
  {
    type: 'opencode-zen',
    auth: ['authorization', 'x-api-key', 'x-goog-api-key'],
    list: 'https://opencode.ai/zen/v1/models',
    model: 'claude-sonnet-5',
    chat: 'https://opencode.ai/zen/v1/messages',
  },
  {
    ...server('minimax', 'https://api.minimax.io/v1', 'https://api.minimax.io/anthropic/v1/messages'),
    auth: ['authorization', 'x-api-key'],
  },
  server('z-ai', 'https://api.z.ai/api/paas/v4'),
  server('groq', 'https://api.groq.com/openai/v1'),
  server('cerebras', 'https://api.cerebras.ai/v1'),
  server('deepinfra', 'https://api.deepinfra.com/v1', 'https://api.deepinfra.com/v1/openai/chat/completions'),
  { ...server('together', 'https://api.together.xyz/v1'), model: 'meta-llama/Llama-5' },
  { ...server('fireworks', 'https://api.fireworks.ai/inference/v1'), model: 'accounts/fireworks/models/glm-6' },
  { ...server('openai-compatible', 'http://nas:9000/v1'), as: 'without its version', baseURL: 'http://nas:9000' },
  {
    ...server('openai-compatible', 'https://api.cloudflare.com/client/v4/accounts/a1/ai/v1'),
    as: 'of Workers AI',
    baseURL: 'https://api.cloudflare.com/client/v4/accounts/a1/ai/v1',
    list: 'https://api.cloudflare.com/client/v4/accounts/a1/ai/models/search?format=openrouter&task=Text+Generation&per_page=100',
    answer: {
      data: [{ id: '@cf/openai/gpt-oss-120b', input_modalities: ['text'], output_modalities: ['text'], supported_features: ['tools'] }],
    },
    model: '@cf/openai/gpt-oss-120b',
  },
  local('ollama', 'http://localhost:11434/v1'),
  local('lmstudio', 'http://localhost:1234/v1'),
  local('jan', 'http://localhost:1337/v1'),
  local('localai', 'http://localhost:8080/v1'),
  {
    type: 'tesselwick',
    isAccount: true,
    baseURL: 'https://platform.test/gateway/openrouter',
    auth: bearer,
    list: 'https://platform.test/gateway/openrouter/v1/models',
    ...openRouterList('tesselwick/auto'),
    chat: 'https://platform.test/gateway/openrouter/v1/chat/completions',
  },
  {
    type: 'chatgpt-account',
    isAccount: true,
    auth: bearer,
    list: 'https://api.openai.com/v1/models',
    answer: { models: [{ slug: 'gpt-6-sol', display_name: 'GPT-6-Sol', visibility: 'list' }] },
    model: 'gpt-6-sol',
    chat: 'https://api.openai.com/v1/responses',
  },
  {
    type: 'grok-account',
    isAccount: true,
    auth: bearer,
    list: 'https://api.x.ai/v1/language-models',
    ...xAIList,
    chat: 'https://api.x.ai/v1/responses',
  },
]
