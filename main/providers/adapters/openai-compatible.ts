import { getModelFeatures } from '@tesselwick/ai-gateway/lib/model-features.ts'
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry, type ListedModel } from '../model-lists/catalog-entry.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { fetchOpenAICompatibleModels, readableEntries, readAnswer } from '../model-lists/list-requests.ts'
import { readSight } from '../model-lists/read-sight.ts'
import { envVarsOf, type ImageMaking, type ProviderInfo } from './provider-adapter.ts'

// Providers with OpenAI's chat completions API. This is the default for every kind without an adapter.

/** Servers on the person's own computer. Their models' templates reject two consecutive messages with the same role. */
const USES_OWN_TEMPLATES: ReadonlySet<AIProviderType> = new Set<AIProviderType>(['jan', 'lmstudio', 'localai', 'openai-compatible'])

export const compatibleLibrary: ProviderInfo = {
  package: '@ai-sdk/openai-compatible',
  envVars: envVarsOf('OPENAI'),
  async create(settings, name) {
    const [{ createOpenAICompatible }, { withReadableReplies }, { withoutUsageWhereRefused }, { withUserMessagesJoined }] =
      await Promise.all([
        import('@ai-sdk/openai-compatible'),
        import('../clients/readable-replies.ts'),
        import('../clients/without-usage.ts'),
        import('../clients/joined-messages.ts'),
      ])
    return createOpenAICompatible({
      ...settings,
      fetch: withReadableReplies(withoutUsageWhereRefused(settings.fetch)),
      name,
      includeUsage: true,
      ...(USES_OWN_TEMPLATES.has(name) && { transformRequestBody: withUserMessagesJoined }),
    })
  },
}

export const compatibleImageModel =
  (modelId: string) =>
  async ({ config, settings }: ImageMaking) =>
    (await import('@ai-sdk/openai-compatible')).createOpenAICompatible({ ...settings, name: config.type }).imageModel(modelId)

// Servers add different fields to their lists, and some omit a model's date.
export const ModelsSchema = readableEntries(z.looseObject({ id: z.string(), created: z.number().nullish().catch(null) }))
/** Together returns the bare list, and Ollama null while it has no models. */
const ListSchema = z.union([z.object({ data: ModelsSchema.nullable() }).transform(({ data }) => data ?? []), ModelsSchema])

type Named = Pick<ListedModel, 'author' | 'canonicalId' | 'name'> & Pick<ListedModel, 'created'>
export const named = (author: string, canonicalId: string, nameFrom = canonicalId): Named => ({
  author,
  canonicalId,
  name: generateModelName(nameFrom),
})

/**
 * Creates a reader for lists in OpenAI's format. `readId` derives a model's maker and name from its id, as far as the provider's ids allow.
 */
export const compatibleListReader =
  (readId: (id: string) => Named | undefined = () => undefined): ModelListReader =>
  async (config) => {
    const list = readAnswer(await fetchOpenAICompatibleModels(config), ListSchema, config)
    if (!list.ok) return list
    const seeing = await readSight(config, list.value)
    return ok(
      list.value.map(({ id, created }, index) => {
        const known = readId(id) ?? idAlone(config.type, id)
        return catalogEntry(config, { created, ...known, providerId: id, features: getModelFeatures(known.canonicalId, seeing[index]) })
      }),
    )
  }

/** Some servers use a model's path on disk as its id. The leading slash is removed, since a model's address can't begin with one. */
const idAlone = (type: AIProviderType, id: string) =>
  id.startsWith('/') ? named(type, id.replace(/^\/+/, ''), id.split('/').findLast(Boolean)) : named(type, id)

export const fetchAndParseOpenAICompatibleModels = compatibleListReader()
