import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { providerRow } from '@tesselwick/ai-gateway/lib/providers.ts'
import { internalURL, openAIFolder } from '../proxy/addresses.ts'
import { getInternalKey } from '../server/internal-key.ts'

export type ClientSettings = { apiKey: string; baseURL: string; fetch?: typeof fetch }

/** What every client of a connection is made with: our own key and the proxy's address. */
export function adapterSettings(config: AIProviderConfig, workspaceServerURL: string, fetch?: typeof globalThis.fetch): ClientSettings {
  return {
    apiKey: getInternalKey(),
    baseURL: internalURL({ config, workspaceServerURL }) + apiFolder(config),
    ...(fetch && { fetch }),
  }
}

/** Where the API lies below the connection's base address: models are spoken to where they were listed. */
function apiFolder(config: AIProviderConfig): string {
  const { chatFolder, folders } = providerRow(config.type).api
  // The proxy finds it by itself.
  if (folders) return ''
  if (chatFolder === undefined) return openAIFolder(config)
  return baseURLWithDefault(config).endsWith(chatFolder) ? '' : openAIFolder(config) + chatFolder
}
