/*
 * These tests check how services pick a connection and model for work outside the chat, what image
 * parameters a model accepts, and how pictures from a provider are fetched. Three small builders
 * stand in for a connection, the chat's model and the cache of model lists, each with only the
 * fields that the selection reads. A connection's id doubles as its cache key and defaults to its
 * type, so a list stored under `google` belongs to `connection('google')`. Model services are
 * judged by the connection, model id and tool names they return, without running a search.
 */
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { AIProviderTypeSchema, type AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { expect, test } from 'vitest'
import type { WebServices } from '../../files/sites/ask-site.ts'
import { fetchPictures, MAX_IMAGE_BYTES } from './fetch-pictures.ts'
import { getAISDKImageModel } from './image-models.ts'
import { describeImageParameters, IMAGE_CAPABILITIES, imageParametersDescription, resolveImageParameters } from './image-parameters.ts'
import { getWebSearchModel } from './search-models.ts'
import { lookupGrokModel } from '../adapters/x-ai.ts'
import { selectProviderConfigs } from './select-provider-configs.ts'
import { getXSearchModel } from './x-search-model.ts'

/**
 * The id is also the `cacheIdentifier`, so it must equal a key passed to `listed` for the
 * connection to have any models.
 */
const connection = (type: AIProviderType, id: string = type) =>
  ({ apiKey: 'k', cacheIdentifier: id, id, type }) as unknown as AIProviderConfig
/**
 * The default `chosen` appears in no model list, so a result with that name proves that the chat's
 * own model was used.
 */
const calling = (id: string, providerId = 'chosen') => ({ params: { providerConfigId: id }, providerId }) as unknown as AIGatewayModel
/**
 * Each listed model gets its canonical id as `providerId` and no tags unless the test sets them.
 * An id without a list reads as `undefined`, which differs from an empty list.
 */
const listed = (lists: Record<string, Partial<Record<keyof AIGatewayModel, unknown>>[]>) => ({
  read: (id: string) => lists[id]?.map((model) => ({ providerId: model.canonicalId, tags: [], ...model })) as AIGatewayModel[] | undefined,
  write() {},
})
const workspaceServerURL = 'http://127.0.0.1:1'

test('a chat’s own connection is tried first, then one of each kind, and only one of a person’s accounts', () => {
  const configs = [
    connection('openai', 'a'),
    connection('chatgpt-account', 'p'),
    connection('chatgpt-account', 'q'),
    connection('openai', 'b'),
    connection('google'),
    connection('claude-account'),
  ]
  // The preferred connection is built afresh from its type and id, so a test can name one that
  // `configs` lacks.
  const select = (id: string, type: AIProviderType, ...providerTypePriority: AIProviderType[]) =>
    selectProviderConfigs({ configs, preferredProviderConfig: connection(type, id), providerTypePriority }).map((config) => config.id)
  const kinds: AIProviderType[] = ['google', 'claude-account', 'chatgpt-account', 'openai']
  // `a` comes first, and `claude-account` is skipped. An account kind gives one entry, so `q` is
  // left out, but `openai` is no account kind and adds `b`.
  expect(select('a', 'openai', ...kinds)).toEqual(['a', 'google', 'p', 'b'])
  // No connection has the id `gone`, so the last one of the same type, `b`, takes its place, and
  // `a` follows when the loop reaches `openai`.
  expect(select('gone', 'openai', ...kinds)).toEqual(['b', 'google', 'p', 'a'])
  // `q` already fills the one place for `chatgpt-account`, so `p` isn't added.
  expect(select('q', 'chatgpt-account', ...kinds)).toEqual(['q', 'google', 'a'])
  // `ollama` isn't among the kinds asked for, so nothing is put in front and the priority alone
  // decides.
  expect(select('x', 'ollama', ...kinds)).toEqual(['google', 'p', 'a'])
  // A repeated kind adds its next unused connection: `a` is first, then come `b`, `google` and
  // `p`. The other repeats find nothing left, so the result stays below the limit of five.
  expect(select('a', 'openai', 'openai', 'openai', 'google', 'chatgpt-account', 'openai')).toHaveLength(4)
})

test('the model is told what its images support, and its input is limited to that', () => {
  expect(describeImageParameters({ params: {} })).toBe('The selected image model accepts no additional parameters.')
  expect(describeImageParameters({ params: { size: { values: ['1', '2'], via: 'standard' } }, shapeGuidance: 'Be square.' })).toBe(
    [
      'Optional image parameters supported by the selected model, passed as a `parameters` object:',
      '- size: one of 1, 2',
      'Unsupported parameter names or values are ignored.',
      'Be square.',
    ].join('\n'),
  )
  const configs = [connection('google'), connection('openai')]
  expect(imageParametersDescription({ callingModel: calling('openai'), configs })).toContain('- quality: one of')
  expect(imageParametersDescription({ callingModel: undefined, configs })).toContain('no additional parameters')
  expect(imageParametersDescription({ callingModel: calling('openai'), configs: [] })).toContain('no additional parameters')
  // `constructor` is a name that every plain object inherits, so it must not pass as a supported
  // parameter. The unsupported `resolution` is dropped without an error.
  expect(resolveImageParameters({ parameters: { aspectRatio: '16:9', constructor: 'x', resolution: '4k' }, providerType: 'x-ai' })).toEqual(
    {
      aspectRatio: '16:9',
      namespace: 'xai',
      providerParams: {},
    },
  )
})

// The cases come from the schema, so a new provider type is tested as soon as it is added there.
// `IMAGE_CAPABILITIES` decides which result is expected.
test.each(AIProviderTypeSchema.options)('%s has an image model if it is said to make images', async (type) => {
  const found = await getAISDKImageModel({ config: connection(type), workspaceServerURL })
  const refused = { ok: false, error: { message: `Unhandled provider type: "${type}"` } }
  expect(found).toMatchObject(type in IMAGE_CAPABILITIES ? { ok: true } : refused)
})

test('a search uses a fast model of the chat’s connection, or else another connection that can search', async () => {
  const modelCache = listed({
    anthropic: [
      { canonicalId: 'claude-haiku-4.5', releasedAt: '2025-10' },
      { canonicalId: 'claude-haiku-5', releasedAt: '2026-02' },
      { canonicalId: 'claude-haiku-6', releasedAt: '2026-05', restricted: { message: 'Not yet' } },
      { canonicalId: 'claude-opus-5', releasedAt: '2026-06' },
    ],
    google: [{ canonicalId: 'gemini-2.5-flash' }, { canonicalId: 'gemini-3.8-flash' }, { canonicalId: 'gemini-3-flash-preview' }],
  })
  const configs = [connection('ollama'), connection('openrouter'), connection('anthropic'), connection('tesselwick')]
  const search = async (id: string, from = configs) => {
    const found = await getWebSearchModel({ callingModel: calling(id), configs: from, modelCache, workspaceServerURL })
    return found.ok ? [found.value.config.type, found.value.model.modelId, ...Object.keys(found.value.tools)] : found.error.message
  }
  // `claude-haiku-6` is restricted and `claude-opus-5` doesn't match the pattern for quick models,
  // which leaves 5 ahead of 4.5.
  expect(await search('anthropic')).toEqual(['anthropic', 'claude-haiku-5', 'web_search'])
  // These models have no dates, so the version decides: 3.8 comes before 3 and 2.5, although the
  // list has another order.
  expect(await search('google', [connection('google')])).toEqual(['google', 'gemini-3.8-flash', 'google_search'])
  expect(await search('ollama')).toEqual(['anthropic', 'claude-haiku-5', 'web_search'])
  // This connection has no model list, so the search falls back to the chat's own model. Its tool
  // set is empty, hence no third entry.
  expect(await search('openrouter')).toEqual(['openrouter', 'chosen'])
  // An unknown connection for the chat fails at once, even though `anthropic` could have searched.
  expect(await search('gone')).toBe('No AI provider found for current model')
  expect(await search('ollama', [connection('ollama'), connection('tesselwick')])).toBe('No provider with web search support found')
  const others: AIProviderType[] = ['openai', 'google', 'chatgpt-account', 'vercel', 'x-ai', 'grok-account']
  // Each type is the only connection here, so it must be able to search by itself. Only `google`
  // has a list in the cache; the others must find a model without one.
  expect(await Promise.all(others.map(async (type) => (await search(type, [connection(type)]))[0]))).toEqual(others)
})

test('X is searched with the newest model of the first Grok account that does not think first', async () => {
  const grok = connection('grok-account')
  const look = (...models: Parameters<typeof listed>[0][string]) => lookupGrokModel(grok, listed({ 'grok-account': models }))
  const old = { canonicalId: 'grok-4-non-reasoning', releasedAt: '2025-01' }
  const everyday = { canonicalId: 'grok-5', releasedAt: '2026-03', tags: ['default'] }
  // The undated `grok-6-non-reasoning` doesn't win by its higher number, and the default `grok-5`
  // is passed over although it is newer than the dated match.
  expect(
    look({ canonicalId: 'grok-6-non-reasoning' }, old, everyday, { ...old, canonicalId: 'grok-5-non-reasoning', releasedAt: '2026-01' }),
  ).toBe('grok-5-non-reasoning')
  // Without a non-reasoning model, the one tagged `default` is used, not the highest number.
  expect(look({ canonicalId: 'grok-9' }, everyday)).toBe('grok-5')
  expect(look()).toBe('grok-latest')
  const asked = { modelCache: listed({}), options: {}, workspaceServerURL }
  // With two accounts, the first in the list is used, and the `x-ai` connection before it is
  // ignored.
  const two = await getXSearchModel({ ...asked, configs: [connection('x-ai'), grok, connection('grok-account', 'second')] })
  expect(two.ok && [two.value.config.id, Object.keys(two.value.tools)]).toEqual(['grok-account', ['x_search']])
  expect(await getXSearchModel({ ...asked, configs: [connection('x-ai')] })).toMatchObject({
    error: { message: 'No Grok account is signed in.' },
  })
})

test('a picture’s address from a provider is only loaded from the internet, without a key, and within limits', async () => {
  // `near.example` resolves to a private address and `out.example` to a public one, so the outcome
  // depends on the resolved address and not on the name.
  const hosts: Record<string, string> = { 'near.example': '192.168.1.1', 'out.example': '93.184.216.34' }
  const asked: [string, unknown][] = []
  const web: WebServices = {
    fetch(url, { headers }) {
      asked.push([url, headers])
      // A public host redirects to a private one, which shows that the target of a redirect is
      // checked too.
      if (url.endsWith('/away')) return Promise.resolve(new Response(null, { headers: { location: 'https://near.example/' }, status: 302 }))
      return Promise.resolve(new Response(new Uint8Array(url.endsWith('/large') ? MAX_IMAGE_BYTES + 1 : 3)))
    },
    resolveHost: (host) => Promise.resolve([hosts[host]]),
  }
  const get = async (url: string) => {
    const answer = await fetchPictures('http://127.0.0.1:1/gateway/x', web)(url, { headers: { authorization: 'Bearer secret' } })
    return (await answer.arrayBuffer()).byteLength
  }
  expect(await get('https://out.example/a.png')).toBe(3)
  // Exactly one request went out, and the caller's `authorization` header was replaced by a plain
  // `accept`.
  expect(asked).toEqual([['https://out.example/a.png', { accept: 'image/*' }]])
  // `/gateway/xy` begins with the same text as the gateway's address `/gateway/x`, so comparing
  // only the start of the address would let it through.
  for (const url of ['https://near.example/a.png', 'https://out.example/away', 'http://127.0.0.1:1/gateway/xy', 'file:///etc/passwd'])
    await expect(get(url)).rejects.toThrow('not on the internet')
  // The body is one byte over `MAX_IMAGE_BYTES`, the smallest size that must be refused.
  await expect(get('https://out.example/large')).rejects.toThrow('larger than a picture of 40 MB')
})
