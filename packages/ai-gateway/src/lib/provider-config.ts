import { z } from 'zod'
import { getProviderMetadata } from './provider-metadata.ts'
import { AIProviderTypeSchema } from './provider-type.ts'

export const AIProviderConfigIdSchema = z.string().min(1).brand<'AIProviderConfigId'>()
export type AIProviderConfigId = z.infer<typeof AIProviderConfigIdSchema>

/** The key of a connection that needs none: no credentials are sent. */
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
  /** Only for a Claude account: the folder with the app's own sign-in, and the program. */
  configDir: z.string().optional(),
  executablePath: z.string().optional(),
})
export type AIProviderConfig = z.infer<typeof AIProviderConfigSchema>

/** What a person enters to add a connection. */
export const NewAIProviderConfigSchema = AIProviderConfigSchema.pick({ type: true, apiKey: true, baseURL: true, displayName: true })
export type NewAIProviderConfig = z.infer<typeof NewAIProviderConfigSchema>

/** The base address for a connection's requests: its own, or else the default of its type. May be empty. */
export function baseURLWithDefault({ baseURL, type }: Pick<AIProviderConfig, 'baseURL' | 'type'>): string {
  return (baseURL?.trim() || getProviderMetadata(type).api.defaultBaseURL).replace(/\/+$/, '')
}

/** Whether a connection can't work because it has no key. A server at an address that the person gave may not need one. */
export function lacksKey({ apiKey, baseURL, type }: Pick<AIProviderConfig, 'apiKey' | 'baseURL' | 'type'>): boolean {
  return getProviderMetadata(type).requiresAPIKey && !apiKey.trim() && !baseURL?.trim()
}

/** An address that is safe to show and log: without credentials before the host or in the query. */
export function publicAddress(address: string): string {
  return address.replace(/^(\s*[a-z][\w+.-]*:[/\\]+)?[^/\\]*@/i, '$1').replace(/[?#].*$/s, '')
}

/** The connection's name as people see it. */
export function connectionName({ displayName, type }: Pick<AIProviderConfig, 'displayName' | 'type'>): string {
  return displayName?.trim() || getProviderMetadata(type).name
}
