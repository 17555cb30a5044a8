import { z } from 'zod'
import { getProviderMetadata } from './provider-metadata.ts'
import { AIProviderTypeSchema } from './provider-type.ts'

export const AIProviderConfigIdSchema = z.string().min(1).brand<'AIProviderConfigId'>()
export type AIProviderConfigId = z.infer<typeof AIProviderConfigIdSchema>

/** The key of a connection that takes none: no credential is sent. */
export const AI_GATEWAY_API_KEY_NOT_NEEDED = 'NOT_NEEDED'

/** One connection to a model provider. Only those that a person adds are stored; the others are made on demand. */
export const AIProviderConfigSchema = z.object({
  id: AIProviderConfigIdSchema,
  type: AIProviderTypeSchema,
  /** A key, an account's current access token, or `AI_GATEWAY_API_KEY_NOT_NEEDED`. */
  apiKey: z.string(),
  baseURL: z.string().optional(),
  displayName: z.string().optional(),
  /** Names this connection's model list in the model cache. */
  cacheIdentifier: z.string(),
  /** Only of a Claude account: the folder of the app's own sign-in, and the program. */
  configDir: z.string().optional(),
  executablePath: z.string().optional(),
})
export type AIProviderConfig = z.infer<typeof AIProviderConfigSchema>

/** What a person gives when adding a connection. */
export const NewAIProviderConfigSchema = AIProviderConfigSchema.pick({ type: true, apiKey: true, baseURL: true, displayName: true })
export type NewAIProviderConfig = z.infer<typeof NewAIProviderConfigSchema>

/** The address that requests of a connection begin with: its own, else its kind's. May be empty. */
export function baseURLWithDefault({ baseURL, type }: Pick<AIProviderConfig, 'baseURL' | 'type'>): string {
  return (baseURL?.trim() || getProviderMetadata(type).api.defaultBaseURL).replace(/\/+$/, '')
}

/** Whether a connection can't work for want of a key. A server at an address of the person's own may take none. */
export function lacksKey({ apiKey, baseURL, type }: Pick<AIProviderConfig, 'apiKey' | 'baseURL' | 'type'>): boolean {
  return getProviderMetadata(type).requiresAPIKey && !apiKey.trim() && !baseURL?.trim()
}

/** An address as it may be shown and logged: without what signs in to it, before the host or in the query. */
export function publicAddress(address: string): string {
  return address.replace(/^(\s*[a-z][\w+.-]*:[/\\]+)?[^/\\]*@/i, '$1').replace(/[?#].*$/s, '')
}

/** The name a person knows a connection by. */
export function connectionName({ displayName, type }: Pick<AIProviderConfig, 'displayName' | 'type'>): string {
  return displayName?.trim() || getProviderMetadata(type).name
}
