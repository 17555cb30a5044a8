import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { captureServerException } from '../../base/capture-exception.ts'

const connectionsOf = (kind: string) => joint<() => readonly AIProviderConfig[]>(`accountConnections of ${kind}`, () => [])

/**
 * Sign-ins that act as connections, in the order in which routing prefers them. Every request creates the connections again, so that a
 * renewed token is used at once.
 */
export const accountConnections = {
  tesselwick: connectionsOf('tesselwick'),
  'chatgpt-account': connectionsOf('chatgpt-account'),
  'claude-account': connectionsOf('claude-account'),
  'grok-account': connectionsOf('grok-account'),
} satisfies Record<AccountKind, unknown>

export function accountConfigurations(): AIProviderConfig[] {
  return Object.entries(accountConnections).flatMap(([kind, connections]) => {
    try {
      return connections()()
    } catch (error) {
      // One broken sign-in must not hide the person's other connections.
      captureServerException(error, { area: 'ai-gateway', data: { account: kind } })
      return []
    }
  })
}

/** The connection to the app's own platform, while the person is signed in there. */
export function platformConfigurations({ apiBaseUrl, token }: { apiBaseUrl?: string; token?: string }): AIProviderConfig[] {
  if (!apiBaseUrl || !token) return []
  return [{ ...OUR_PROVIDER_CONFIG, apiKey: token, baseURL: `${apiBaseUrl.replace(/\/+$/, '')}/gateway/openrouter` }]
}
