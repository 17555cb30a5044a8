/*
 * Describes hosts whose ids mention the maker of a model in different ways, or not at all. Each
 * `readId` callback turns an id into a maker and a name, and where it returns undefined,
 * `compatibleListReader` files the model under the provider's own type. Two of the adapters only
 * add image models and share the limits in `SQUARE`.
 */
import { effortLevelsOf } from '../clients/reasoning-effort.ts'
import { compatibleImageModel, compatibleListReader, named } from './openai-compatible.ts'
import { envVarsOf, shapes, type ProviderAdapter } from './provider-adapter.ts'

// Companies that host open models made by others.

const SQUARE = { params: {}, shapeGuidance: 'Its images are square.', supportsStreaming: false, mostSources: 0 }

export const groqAdapter: ProviderAdapter = {
  readModels: compatibleListReader((id) => {
    // "meta/llama-x" gives the author "meta" and the id "llama-x". An id without a slash has no
    // second part and goes to the reader's fallback.
    const [author, canonicalId] = id.split('/')
    return author && canonicalId ? named(author, canonicalId) : undefined
  }),
  library: {
    package: '@ai-sdk/groq',
    envVars: envVarsOf('GROQ'),
    create: async (settings) => (await import('@ai-sdk/groq')).createGroq(settings),
  },
  dialects: {
    'groq.chat': { levels: effortLevelsOf('none', 'low', 'medium', 'high'), tell: (reasoningEffort) => ({ groq: { reasoningEffort } }) },
  },
}

const CEREBRAS_AUTHORS = new Map([
  ['gpt', 'openai'],
  ['llama', 'meta'],
  ['llama3', 'meta'],
  ['llama4', 'meta'],
  ['qwen', 'qwen'],
  ['zai', 'zai'],
])
export const cerebrasAdapter: ProviderAdapter = {
  readModels: compatibleListReader((id) => {
    // An id without a hyphen doesn't match, so both parts become empty strings, the lookup finds
    // no author, and the reader's fallback applies.
    const [, prefix = '', rest = ''] = /^([^-]+)-(.+)$/.exec(id) ?? []
    const author = CEREBRAS_AUTHORS.get(prefix.toLowerCase())
    return author === undefined ? undefined : named(author, rest, id)
  }),
}

/**
 * "accounts/acme/models/flux-x" is shortened to "flux-x", and an id in another form is kept whole.
 * The reader still stores the full id as `providerId`.
 */
export const fireworksAdapter: ProviderAdapter = {
  readModels: compatibleListReader((id) => named('fireworks', /^accounts\/[^/]+\/models\/(.+)$/.exec(id)?.[1] ?? id)),
  images: {
    params: shapes('4:5', '5:4', '21:9', '9:21'),
    supportsStreaming: false,
    mostSources: 0,
    async model({ settings }) {
      const { createFireworksImageModel } = await import('../services/fireworks-images.ts')
      return createFireworksImageModel('accounts/fireworks/models/flux-1-schnell-fp8', settings)
    },
  },
}

export const togetherAdapter: ProviderAdapter = { images: { ...SQUARE, model: compatibleImageModel('black-forest-labs/FLUX.1-schnell') } }
export const deepInfraAdapter: ProviderAdapter = { images: { ...SQUARE, model: compatibleImageModel('black-forest-labs/FLUX-1-schnell') } }
