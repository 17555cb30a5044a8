import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { ok } from '@tesselwick/shared/result.ts'
import { z } from 'zod'
import { catalogEntry, type ListedModel } from '../model-lists/catalog-entry.ts'
import type { ModelListReader } from '../model-lists/list-readers.ts'
import { fetchOpenAICompatibleModels, readAnswer } from '../model-lists/list-requests.ts'
import { envVarsOf, type ImageMaking, type ProviderInfo } from './provider-adapter.ts'

// What speaks as OpenAI's chat completions do: any kind that says nothing else.

/** Servers of the person's own, whose models' templates refuse two messages of one side in a row. */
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

// Servers differ in what they add to their lists, and some leave out a model's date.
export const ModelsSchema = z.array(z.object({ id: z.string(), created: z.number().nullish().catch(null) }))
/** Together answers the bare list, and Ollama none while it has no models. */
const ListSchema = z.union([z.object({ data: ModelsSchema.nullable() }).transform(({ data }) => data ?? []), ModelsSchema])

type Named = Pick<ListedModel, 'author' | 'canonicalId' | 'name'> & Pick<ListedModel, 'created'>
export const named = (author: string, canonicalId: string, nameFrom = canonicalId): Named => ({
  author,
  canonicalId,
  name: generateModelName(nameFrom),
})

/** Reads a list in OpenAI's shape. `readId` tells who made a model and what it is called, as far as the provider's ids do. */
export const compatibleListReader =
  (readId: (id: string) => Named | undefined = () => undefined): ModelListReader =>
  async (config) => {
    const list = readAnswer(await fetchOpenAICompatibleModels(config), ListSchema, config)
    if (!list.ok) return list
    return ok(
      list.value.map(({ id, created }) => catalogEntry(config, { created, ...(readId(id) ?? idAlone(config.type, id)), providerId: id })),
    )
  }

/** Some servers name a model by its place on the disk. No address of a model begins with a slash. */
const idAlone = (type: AIProviderType, id: string) =>
  id.startsWith('/') ? named(type, id.replace(/^\/+/, ''), id.split('/').findLast(Boolean)) : named(type, id)

export const fetchAndParseOpenAICompatibleModels = compatibleListReader()
