import type { AccountKind } from '@tesselwick/ai-gateway/lib/accounts.ts'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { captureServerException } from '../../base/capture-exception.ts'

const connectionsOf = (kind: string) => joint<() => readonly AIProviderConfig[]>(`accountConnections of ${kind}`, () => [])

/**
 * Sign-ins that stand for connections of their own, in the order in which routing prefers them. Each makes them from what it holds right
 * now: it is asked for every request, so that a renewed token is carried at once.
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
      // One broken sign-in must not take the person's other connections away.
      captureServerException(error, { area: 'ai-gateway', data: { account: kind } })
      return []
    }
  })
}

/** The connection to our own platform, while there is a session with it. */
export function platformConfigurations({ apiBaseUrl, token }: { apiBaseUrl?: string; token?: string }): AIProviderConfig[] {
  if (!apiBaseUrl || !token) return []
  return [{ ...OUR_PROVIDER_CONFIG, apiKey: token, baseURL: `${apiBaseUrl.replace(/\/+$/, '')}/gateway/openrouter` }]
}
