import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { accountConfigurations } from './account-configurations.ts'
import { disabledConnections, storedConnections } from './provider-configs-store.ts'

/** Every connection, in the order that routing relies on: those added by the person, then their accounts. */
export function getAllAIProviderConfigs(): AIProviderConfig[] {
  return [...storedConnections(), ...accountConfigurations()]
}

/** The connections in use. Whatever sends a request reads these. */
export function getAIProviderConfigs(): AIProviderConfig[] {
  const disabled = new Set(disabledConnections())
  return getAllAIProviderConfigs().filter(({ id }) => !disabled.has(id))
}
