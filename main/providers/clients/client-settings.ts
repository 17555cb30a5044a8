import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { providerRow } from '@tesselwick/ai-gateway/lib/providers.ts'
import { internalURL, openAIFolder } from '../proxy/addresses.ts'
import { getInternalKey } from '../server/internal-key.ts'

export type ClientSettings = { apiKey: string; baseURL: string; fetch?: typeof fetch }

/** The settings for all clients of a connection: the internal key and the proxy's address. */
export function adapterSettings(config: AIProviderConfig, workspaceServerURL: string, fetch?: typeof globalThis.fetch): ClientSettings {
  return {
    apiKey: getInternalKey(),
    baseURL: internalURL({ config, workspaceServerURL }) + apiFolder(config),
    ...(fetch && { fetch }),
  }
}

/** The API's path below the connection's base address, so that models are called where they were listed. */
function apiFolder(config: AIProviderConfig): string {
  const { chatFolder, folders } = providerRow(config.type).api
  // The proxy adds the path itself.
  if (folders) return ''
  if (chatFolder === undefined) return openAIFolder(config)
  return baseURLWithDefault(config).endsWith(chatFolder) ? '' : openAIFolder(config) + chatFolder
}
