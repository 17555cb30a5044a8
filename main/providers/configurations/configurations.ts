import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { accountConfigurations } from './account-configurations.ts'
import { disabledConnections, storedConnections } from './provider-configs-store.ts'

/** All connections, in the order in which routing prefers them: first those that the person added, then their accounts. */
export function getAllAIProviderConfigs(): AIProviderConfig[] {
  return [...storedConnections(), ...accountConfigurations()]
}

/** The active connections. Use these to send requests. */
export function getAIProviderConfigs(): AIProviderConfig[] {
  const disabled = new Set(disabledConnections())
  return getAllAIProviderConfigs().filter(({ id }) => !disabled.has(id))
}
