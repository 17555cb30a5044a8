import { z } from 'zod'
import { AIProviderTypeSchema, type AIProviderType } from './provider-type.ts'
import { PROVIDERS } from './providers.ts'

const ProviderTagsSchema = z.enum(['imageGeneration', 'recommended', 'webSearch'])
const ProviderQuirksSchema = z.object({
  /** Whether a tool result may hold pictures and files beside text. */
  supportsMultipartToolResults: z.boolean().default(false),
})

/** What a kind of provider is called, where it lives and what it takes. */
const ProviderMetadataSchema = z.object({
  type: AIProviderTypeSchema,
  name: z.string(),
  description: z.string(),
  url: z.string(),
  api: z.object({
    /** Empty where a person must give one. One on "http://localhost" marks a local server. */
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

/** The metadata of every kind, in the kinds' fixed order. */
export const PROVIDER_METADATA: readonly ProviderMetadata[] = AIProviderTypeSchema.options.map((type) =>
  ProviderMetadataSchema.parse({ type, ...PROVIDERS[type] }),
)
const byType = new Map(PROVIDER_METADATA.map((metadata) => [metadata.type, metadata]))

export function getProviderMetadata(type: AIProviderType): ProviderMetadata {
  const metadata = byType.get(type)
  if (!metadata) throw new Error(`No metadata for provider type ${type}`)
  return metadata
}

export const providerDisplayNames = Object.fromEntries(PROVIDER_METADATA.map(({ type, name }) => [type, name])) as Record<
  AIProviderType,
  string
>

/** A server on this computer: its models come and go, so its lists are read fresh each time. */
export function isLocalServer(type: AIProviderType): boolean {
  return getProviderMetadata(type).api.defaultBaseURL.startsWith('http://localhost')
}

/** Every link to a site outside passes through here; none is changed today. */
export function addRef(link: string): string {
  return link
}
