/*
 * Tests the path from a provider's answer to the finished model list, against a local server
 * instead of the real providers. Each test gets a new server and an empty cache folder, and sets
 * either the server's model ids or whole answers before it reads. Lists go through
 * `fetchModelsForProvider`, with the disk cache and a collector for reported errors passed in. The
 * checks of keys, running servers and prices share the setup but call their own functions.
 */
import { mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
import type { ModelTag } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import type { ModelCache } from '../../base/workspace-config.ts'
import { findRunningServers } from '../configurations/running-servers.ts'
import { verifyAPIKey } from '../configurations/verify-key.ts'
import { pricingPerMillionTokens } from './catalog-entry.ts'
import { fetchModelsForProvider, shouldUseCachedModels } from './fetch-models.ts'
import { createDiskModelCache } from './model-cache.ts'

let provider: Provider
let cache: ModelCache
let folder: string
/**
 * One array for the whole run, emptied before each test, since a report left over would spoil the
 * tests that count them.
 */
const captured: unknown[] = []
beforeEach(async () => {
  provider = await startProvider()
  folder = mkdtempSync(path.join(tmpdir(), 'models-'))
  cache = createDiskModelCache(folder)
  captured.length = 0
})
afterEach(() => provider.stop())

/**
 * The cache identifier is the type alone, so connections with different keys share one stored
 * list. The test of failing providers relies on this.
 */
const configOf = (type: AIProviderType, apiKey = 'k'): AIProviderConfig => ({
  id: AIProviderConfigIdSchema.parse(`${type}-1`),
  type,
  apiKey,
  baseURL: `${provider.address}/v1`,
  cacheIdentifier: type,
})
const read = (config: AIProviderConfig) =>
  fetchModelsForProvider(config, { captureException: (error) => void captured.push(error), modelCache: cache })
const answerLists = (body: object) => provider.answerWhen(({ method }) => method === 'GET', { status: 200, body })
/**
 * Throws the provider's error, so that a failed read shows its cause rather than a mismatch in the
 * list.
 */
const listOf = async (type: AIProviderType, apiKey?: string) => {
  const listed = await read(configOf(type, apiKey))
  if (!listed.ok) throw listed.error
  return listed.value
}

// Columns are type, listed id, author, canonical id and name. For Cerebras, `llama3-70b` splits
// into `llama3`, known as Meta's, and `70b`, while the name still comes from the whole id. The
// prefix `other` isn't known, so that id stays whole under the provider itself. A path on disk
// loses its leading slash, and its last part gives the name.
test.each([
  ['fireworks', 'accounts/fireworks/models/glm-6', 'fireworks', 'glm-6', 'GLM 6'],
  ['groq', 'openai/gpt-oss-120b', 'openai', 'gpt-oss-120b', 'GPT OSS 120B'],
  ['cerebras', 'llama3-70b', 'meta', '70b', 'Llama3 70B'],
  ['cerebras', 'other-70b', 'cerebras', 'other-70b', 'Other 70B'],
  ['openai-compatible', '/srv/models/llama-5-8b', 'openai-compatible', 'srv/models/llama-5-8b', 'Llama 5 8B'],
  ['together', 'meta-llama/Llama-5-70B', 'together', 'meta-llama/Llama-5-70B', 'Meta Llama Llama 5 70B'],
] as const)('%s: %s is %s / %s', async (type, id, author, canonicalId, name) => {
  provider.models = [id, 'meta-llama/Llama-5-8B']
  const [model] = await listOf(type)
  expect(model).toMatchObject({ author, canonicalId, providerId: id })
  // Compared without regard to case, so only the words and their spacing count here.
  expect(model.name.toLowerCase()).toBe(name.toLowerCase())
  expect(model.uri).toBe(`${author}/${canonicalId}?provider=${type}&providerConfigId=${type}-1`)
})

test('a list without dates, with few fields, or with an id that does not fit into an address is still accepted', async () => {
  // A bare array, as Together answers it. `what?` can't be read back from a model address, because
  // a question mark begins the query there. The second `good` has the same address as the first
  // and is dropped.
  answerLists([{ id: 'good' }, { id: 'what?' }, { id: 'good' }])
  expect((await listOf('together')).map(({ providerId, releasedAt }) => [providerId, releasedAt])).toEqual([['good', undefined]])
  // The one report is for `what?`. Duplicates are dropped without a report.
  expect(captured).toHaveLength(1)
})

test('a date is read in seconds or, from some servers, in milliseconds', async () => {
  // The first two values are the same moment, in seconds and in milliseconds. 1e300 is far beyond
  // what a `Date` can hold, and `toISOString` throws on such a date, so it has to end up as no
  // date, as 0 does. The models themselves stay in the list.
  answerLists({ data: [1_700_000_000, 1_700_000_000_000, 1e300, 0].map((created, index) => ({ id: `m${index}`, created })) })
  const date = '2023-11-14T22:13:20.000Z'
  expect((await listOf('openai')).map(({ releasedAt }) => releasedAt)).toEqual([date, date, undefined, undefined])
})

test('the latest build of an Anthropic model represents it', async () => {
  const model = (id: string, created_at: string) => ({ id, created_at, display_name: id })
  // The newer build comes second, so taking the first entry of each model would fail. The
  // canonical id loses the build's date, while the provider id keeps it for requests.
  answerLists({ data: [model('claude-opus-5-20260101', '2026-01-01T00:00:00Z'), model('claude-opus-5-20260301', '2026-03-01T00:00:00Z')] })
  expect(await listOf('anthropic')).toMatchObject([{ canonicalId: 'claude-opus-5', providerId: 'claude-opus-5-20260301' }])
})

// Columns are type, listed ids, the one default and the recommended models. `gpt-6.2-astra-batch`
// and `grok-4.7-fast` lose their recommendation because the same id without the suffix is listed
// too. `gemini-flash-latest` shows that a default need not be recommended.
test.each<[AIProviderType, string[], string, string[]]>([
  ['openai', ['gpt-6.2-astra', 'gpt-6.2-astra-batch', 'gpt-6.1-terra', 'gpt-5.5'], 'gpt-6.1-terra', ['gpt-6.2-astra', 'gpt-6.1-terra']],
  ['google', ['gemini-4-argon', 'gemini-3.8-flash', 'gemini-flash-latest'], 'gemini-flash-latest', ['gemini-4-argon']],
  ['x-ai', ['grok-4.20', 'grok-4.7', 'grok-4.7-fast'], 'grok-4.7', ['grok-4.7']],
])('of %s with %j, a general model is the default, and specialised ones are not recommended', async (type, ids, everyday, forward) => {
  // One entry fits three readers: OpenAI's takes `data` and `id`, Google's `models` and `name`,
  // xAI's `models` and `id`. All dates are equal, so the order of releases has to come from the
  // ids.
  const list = ids.map((id) => ({ id, name: `models/${id}`, created: 1 }))
  answerLists({ data: list, models: list })
  const tagged = async (tag: ModelTag) => (await listOf(type)).flatMap(({ canonicalId, tags }) => (tags.includes(tag) ? [canonicalId] : []))
  expect([await tagged('default'), await tagged('recommended')]).toEqual([[everyday], forward])
})

test('Google’s pages are joined until one repeats its token', async () => {
  const page = (name: string, nextPageToken: string) => ({
    status: 200,
    body: { models: [{ name: `models/${name}`, displayName: name, inputTokenLimit: 5 }], nextPageToken },
  })
  // The narrow answers are registered before the one for every GET request, which would match the
  // requests for later pages too. The first page leads to `a`, that one to `b`, and the page for
  // `b` names `b` again, which ends the reading with its models included.
  provider.answerWhen(({ path: at }) => at.includes('pageToken=b'), page('third', 'b'))
  provider.answerWhen(({ path: at }) => at.includes('pageToken=a'), page('second', 'b'))
  provider.answerWhen(({ method }) => method === 'GET', page('first', 'a'))
  expect((await listOf('google')).map(({ canonicalId }) => canonicalId)).toEqual(['first', 'second', 'third'])
})

/**
 * Text in, text out and tools: with these an OpenRouter entry counts as a chat model, so the case
 * below tests only its odd price and reasoning fields.
 */
const talker = { id: 'a/m', architecture: { input_modalities: ['text'], output_modalities: ['text'] }, supported_parameters: ['tools'] }
// A field that is missing, null or of the wrong type must not cost the whole list. For example,
// `created: '2026-01-01'` isn't a number and is read as no date, and a Google model without
// `displayName` is named after its id.
test.each<[AIProviderType, object, string[]]>([
  ['ollama', { object: 'list', data: null }, []],
  ['openai-compatible', { data: [{ id: 'm', created: '2026-01-01' }] }, ['M']],
  ['openai', { data: [{ id: 'gpt-6' }] }, ['GPT 6']],
  ['anthropic', { object: 'list', data: [{ id: 'claude-sonnet-5', object: 'model' }] }, ['Claude Sonnet 5']],
  ['openrouter', { data: [{ ...talker, pricing: { prompt: 0.1 }, reasoning: { supported_efforts: {} } }] }, ['M']],
  ['google', {}, []],
  ['google', { models: [{ name: 'models/gemini-4' }] }, ['Gemini 4']],
])('%s may leave out of its list what is empty: %j', async (type, answer, names) => {
  answerLists(answer)
  expect((await listOf(type)).map(({ name }) => name)).toEqual(names)
})

test('OpenRouter’s list is limited to chat models, and exact variants are recommended', async () => {
  const entry = (id: string, rest: object = {}) => ({
    id,
    name: `Maker: ${id}`,
    architecture: { input_modalities: ['text'], output_modalities: ['text'] },
    supported_parameters: ['tools'],
    ...rest,
  })
  answerLists({
    data: [
      entry('~z/glm-6', { pricing: { prompt: '-1', completion: '-1' } }),
      entry('z/glm-6:exacto', { name: 'Z: GLM 6 (exacto)' }),
      entry('z/glm-6:batch'),
      entry('alone'),
      entry('z/no-tools', { supported_parameters: [] }),
      entry('openai/gpt-6', { tesselwick: { recommended: false, name: 'Six' } }),
    ],
  })
  const models = await listOf('openrouter')
  // Three of the six entries remain: the batch variant, the id without a maker and the model
  // without tools are gone. Tags are sorted because their order doesn't matter. The provider's own
  // `tesselwick` fields win over the general name and recommendation.
  expect(models.map(({ author, name, tags }) => [author, name, tags.toSorted()])).toEqual([
    ['z', '~z/glm-6', ['coding']],
    ['z', 'GLM 6', ['coding', 'exacto', 'recommended']],
    ['openai', 'Six', ['coding']],
  ])
  expect(models[0]).toMatchObject({ features: ['inputText', 'inputFile', 'outputText', 'tools'] })
  // A price of -1 is no price, so the entry has none rather than a negative one.
  expect(models[0].pricing).toBeUndefined()
})

// Prices arrive per token as text: 0.00000125 times a million is 1.25. Without two readable prices
// there is no result, but a price of 0 counts. In the last case 200 is the lowest whole threshold
// with a higher price: at 100 the price equals the base, and 0.5 is passed over although it is
// dearer.
test.each([
  [
    { prompt: '0.00000125', completion: '0.00001' },
    { input: 1.25, output: 10 },
  ],
  [{ prompt: '0.000001' }, undefined],
  [{ prompt: 'x', completion: '1' }, undefined],
  [
    {
      prompt: '0.000001',
      completion: '0',
      overrides: [
        { min_prompt_tokens: 400, prompt: '0.000003' },
        { min_prompt_tokens: 200, prompt: '0.000002' },
        { min_prompt_tokens: 100, prompt: '0.000001' },
        { min_prompt_tokens: 0.5, prompt: '0.000009' },
      ],
    },
    { input: 1, output: 0, higherPriceFromPromptTokens: 200 },
  ],
])('prices %o', (given, expected) => expect(pricingPerMillionTokens(given)).toEqual(expected))

test('the same key added again lists the models of the new connection', async () => {
  const specification = { specificationVersion: 'v4', provider: 'p', modelId: 'm' }
  answerLists({ models: [{ id: 'maker/m', name: 'M', modelType: 'language', specification }] })
  const config = configOf('vercel', 'same')
  await read(config)
  const again = await read({ ...config, id: AIProviderConfigIdSchema.parse('again') })
  // One request serves both reads, yet the entries must carry the id of the connection that asked
  // last.
  expect([again, provider.requests.length]).toMatchObject([{ value: [{ params: { providerConfigId: 'again' } }] }, 1])
})

test('the last list is used if a provider has problems, but not if it refuses', async () => {
  provider.models = ['gpt-6']
  const before = await listOf('openai')
  // The 503 is for `k2`, which gets the list stored by the first read. The 401s are for `k3` and
  // `k4`, which get an error although that list still exists.
  const statuses = [503, 401, 401]
  provider.answerWhen(
    ({ method }) => method === 'GET',
    () => ({ status: statuses.shift() ?? 500 }),
  )
  expect(await listOf('openai', 'k2')).toEqual(before)
  // Clears what the 503 may have reported, so that the count below covers the two refusals alone.
  captured.length = 0
  expect(await read(configOf('openai', 'k3'))).toMatchObject({ ok: false, error: { status: 401 } })
  await read(configOf('openai', 'k4'))
  // The same failure isn't reported again.
  expect(captured).toHaveLength(1)
})

// A busy or unreachable provider counts as temporary, a refusal or an unreadable answer doesn't.
// Node's `fetch` reports network trouble as a `TypeError` with the message `fetch failed`, so the
// cause has to be looked at, not just the status.
test.each([
  [new TypedError.Fetch('x', { status: 429 }), true],
  [new TypedError.Fetch('x', { status: 403 }), false],
  [new TypedError.Unknown('x', { cause: new TypeError('fetch failed') }), true],
  [new TypedError.Fetch('x', { cause: new DOMException('late', 'TimeoutError') }), true],
  [new TypedError.Fetch('x', { cause: new Error("Can't reach host: connect ECONNREFUSED 127.0.0.1") }), true],
  [new TypedError.Parse('x', { cause: new SyntaxError('y') }), false],
])('%o is temporary: %s', (error, passes) => expect(shouldUseCachedModels(error)).toBe(passes))

test('a running model server on this computer is found with its models, and one that is not running is left out', async () => {
  provider.models = ['one', 'two']
  // Nothing is expected to listen on port 1, so the connection fails at once.
  const places = [
    { type: 'ollama' as const, baseURL: 'http://127.0.0.1:1/v1' },
    { type: 'lmstudio' as const, baseURL: `${provider.address}/v1` },
  ]
  expect(await findRunningServers(places)).toEqual([{ type: 'lmstudio', models: 2 }])
})

test('the cache only writes changes, and starts over if it is damaged', async () => {
  provider.models = ['gpt-6']
  const models = await listOf('openai')
  const file = path.join(folder, 'model-cache.json')
  // An unchanged inode number shows that no new file has taken this one's place.
  const { ino } = statSync(file)
  cache.write('openai', models)
  expect(statSync(file).ino).toBe(ino)
  cache.write('other', [])
  // A new cache has to read the file, which proves that writing `other` kept the list of `openai`.
  expect(createDiskModelCache(folder).read('openai')).toEqual(models)
  writeFileSync(file, '{"models": 5}')
  // Needs a new cache again: the old one remembers this text as written and would skip the write
  // below.
  const next = createDiskModelCache(folder)
  expect(next.read('openai')).toBeUndefined()
  next.write('openai', models)
  expect(readFileSync(file, 'utf8')).toContain('gpt-6')
})

// The same status can mean different things: 403 passes for OpenCode Zen, but for OpenCode Go it
// means that the key has no subscription.
test.each<[AIProviderType, number | 'down', string | true]>([
  ['openai', 200, true],
  ['openai', 401, 'Couldn’t check the OpenAI API key. OpenAI doesn’t accept the key. Copy the whole key again, or make a new one.'],
  [
    'ollama',
    'down',
    'Ollama doesn’t appear to be running. Nothing responds at http://127.0.0.1:1. Start the server there, or check the base URL.',
  ],
  ['opencode-zen', 403, true],
  [
    'opencode-zen',
    401,
    'Couldn’t check the OpenCode API key. OpenCode Zen doesn’t accept the key. Copy the whole key again, or make a new one.',
  ],
  ['opencode-go', 403, 'This OpenCode key has no Go subscription'],
  [
    'opencode-go',
    'down',
    'Couldn’t check the OpenCode API key. Nothing responds at http://127.0.0.1:1. Start the server there, or check the base URL.',
  ],
  ['openrouter', 500, 'Couldn’t check the OpenRouter API key. OpenRouter is having problems right now. Try again later.'],
])('a key of %s whose check returns %s: %s', async (type, status, expected) => {
  if (status !== 'down') provider.answerWhen(() => true, { status, body: {} })
  const config = { ...configOf(type), ...(status === 'down' && { baseURL: 'http://127.0.0.1:1' }) }
  const verified = await verifyAPIKey(config)
  // Gives `true` for a working key and the message otherwise, so one comparison covers both
  // outcomes.
  expect(verified.ok || verified.error.message).toBe(expected)
})

test('an OpenRouter key works even if it may not read the account’s balance', async () => {
  // Comes before the general 403, which would otherwise answer the request about the key as well.
  provider.answerWhen(({ path: at }) => at.endsWith('/key'), { status: 200, body: { data: { limit_remaining: null } } })
  provider.answerWhen(({ method }) => method === 'GET', { status: 403, body: { error: { message: 'Only management keys' } } })
  expect(await verifyAPIKey(configOf('openrouter'))).toMatchObject({ ok: true })
})

test('a server without an address is not searched for', async () => {
  // A single space isn't an empty string, yet it has to count as no address.
  const verified = await verifyAPIKey({ ...configOf('openai-compatible'), baseURL: ' ' })
  expect(verified).toMatchObject({ error: { message: 'Please enter a base URL for OpenAI-compatible' } })
})
