import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { openAICompatibleURL } from '../../proxy/addresses.ts'
import { catalogEntry, type ListedModel } from '../catalog-entry.ts'
import { fetchOpenAICompatibleModels, fetchWithKey, readAnswer } from '../list-requests.ts'
import type { ModelListReader } from '../list-readers.ts'

// The lists in OpenAI's shape. Servers differ in what they add, and some leave out a model's date.

const ModelsSchema = z.array(z.object({ id: z.string(), created: z.number().nullish().catch(null) }))
/** Together answers the bare list, and Ollama none while it has no models. */
const ListSchema = z.union([z.object({ data: ModelsSchema.nullable() }).transform(({ data }) => data ?? []), ModelsSchema])

export const fetchAndParseOpenAICompatibleModels: ModelListReader = async (config) => {
  const list = readAnswer(await fetchOpenAICompatibleModels(config), ListSchema, config)
  if (!list.ok) return list
  return ok(list.value.map(({ id, created }) => catalogEntry(config, { ...readId(config, id), providerId: id, created })))
}

const CEREBRAS_AUTHORS = new Map([
  ['gpt', 'openai'],
  ['llama', 'meta'],
  ['llama3', 'meta'],
  ['llama4', 'meta'],
  ['qwen', 'qwen'],
  ['zai', 'zai'],
])

/** Who made a model and what it is called, as far as its provider's ids tell. */
function readId({ type }: AIProviderConfig, id: string): Pick<ListedModel, 'author' | 'canonicalId' | 'name'> {
  const named = (author: string, canonicalId: string, nameFrom = canonicalId) => ({
    author,
    canonicalId,
    name: generateModelName(nameFrom),
  })
  if (type === 'fireworks') {
    const [, model = id] = /^accounts\/[^/]+\/models\/(.+)$/.exec(id) ?? []
    return named(type, model)
  }
  if (type === 'groq') {
    const [author, canonicalId] = id.split('/')
    if (author && canonicalId) return named(author, canonicalId)
  }
  if (type === 'cerebras') {
    const [, prefix = '', rest = ''] = /^([^-]+)-(.+)$/.exec(id) ?? []
    const author = CEREBRAS_AUTHORS.get(prefix.toLowerCase())
    if (author) return named(author, rest, id)
  }
  // Some servers name a model by its place on the disk. No address of a model begins with a slash.
  if (id.startsWith('/')) return named(type, id.replace(/^\/+/, ''), id.split('/').findLast(Boolean))
  return named(type, id)
}

/** OpenCode owns every entry of its list, and each is as old as the request. */
export const fetchAndParseOpenCodeModels: ModelListReader = async (config) => {
  const list = readAnswer(await fetchOpenAICompatibleModels(config), ListSchema, config)
  if (!list.ok) return list
  return ok(
    list.value.map(({ id }) =>
      catalogEntry(config, { author: openCodeAuthor(id), canonicalId: id, providerId: id, name: generateModelName(id) }),
    ),
  )
}

const OPENCODE_AUTHORS: [prefix: RegExp, author: string][] = [
  [/^claude-/, 'anthropic'],
  [/^(?:gpt-|o\d)/, 'openai'],
  [/^gemini-/, 'google'],
  [/^grok-/, 'x-ai'],
  [/^muse-/, 'meta'],
  [/^glm-/, 'z-ai'],
  [/^kimi-/, 'moonshotai'],
  [/^minimax-/, 'minimax'],
  [/^qwen/, 'qwen'],
  [/^deepseek-/, 'deepseek'],
]
const openCodeAuthor = (id: string) => OPENCODE_AUTHORS.find(([prefix]) => prefix.test(id))?.[1] ?? 'opencode'

const XAIListSchema = z.object({ models: ModelsSchema })

/** The list of language models alone: the other one has models for pictures and films too. */
export const fetchAndParseXAIModels: ModelListReader = async (config) => {
  const answer = await fetchWithKey(config, openAICompatibleURL({ config, path: '/language-models' }))
  const list = readAnswer(answer, XAIListSchema, config)
  if (!list.ok) return list
  return ok(
    list.value.models.map(({ id, created }) =>
      catalogEntry(config, { author: 'x-ai', canonicalId: id, providerId: id, name: generateModelName(id), created }),
    ),
  )
}
