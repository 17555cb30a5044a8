import { z } from 'zod'
import { AIProviderTypeSchema, type AIProviderType } from './provider-type.ts'
import { PROVIDERS } from './providers.ts'

const ProviderTagsSchema = z.enum(['imageGeneration', 'recommended', 'webSearch'])
const ProviderQuirksSchema = z.object({
  /** Whether a tool result may contain pictures and files as well as text. */
  supportsMultipartToolResults: z.boolean().default(false),
})

/** The name, address and abilities of one type of provider. */
const ProviderMetadataSchema = z.object({
  type: AIProviderTypeSchema,
  name: z.string(),
  description: z.string(),
  url: z.string(),
  api: z.object({
    /** Empty if the person must enter one. An address on "http://localhost" marks a local server. */
    defaultBaseURL: z.string(),
    keyFormat: z.string().optional(),
    keyURL: z.string().optional(),
  }),
  canAddManually: z.boolean().default(true),
  requiresAPIKey: z.boolean().default(true),
  quirks: ProviderQuirksSchema.prefault({}),
  tags: z.array(ProviderTagsSchema).default([]),
})
export type ProviderMetadata = z.infer<typeof ProviderMetadataSchema>

/** The metadata of every provider type, in their fixed order. */
export const PROVIDER_METADATA: readonly ProviderMetadata[] = AIProviderTypeSchema.options.map((type) =>
  ProviderMetadataSchema.parse({ type, ...PROVIDERS[type] }),
)
const byType = new Map(PROVIDER_METADATA.map((metadata) => [metadata.type, metadata]))

export function getProviderMetadata(type: AIProviderType): ProviderMetadata {
  const metadata = byType.get(type)
  if (!metadata) throw new Error(`No metadata for provider type ${type}`)
  return metadata
}

/** The provider that a key is from, if no other's keys begin the same way. */
export function providerOfKey(key: string): ProviderMetadata | undefined {
  const beginningOf = ({ api }: ProviderMetadata) => api.keyFormat?.replace('...', '')
  const beginnings = PROVIDER_METADATA.flatMap((provider) => beginningOf(provider) ?? []).filter((one) => key.startsWith(one))
  const longest = beginnings.toSorted((one, other) => other.length - one.length)[0]
  const makers = PROVIDER_METADATA.filter((provider) => longest !== undefined && beginningOf(provider) === longest)
  return makers.length === 1 ? makers[0] : undefined
}

export const providerDisplayNames = Object.fromEntries(PROVIDER_METADATA.map(({ type, name }) => [type, name])) as Record<
  AIProviderType,
  string
>

/** Whether this is a server on this computer. Its models come and go, so its list is never cached. */
export function isLocalServer(type: AIProviderType): boolean {
  return getProviderMetadata(type).api.defaultBaseURL.startsWith('http://localhost')
}

/** Every link to an external site passes through here. At present none is changed. */
export function addRef(link: string): string {
  return link
}
