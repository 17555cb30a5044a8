import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { OUR_PROVIDER_CONFIG } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { captureServerException } from '../../base/capture-exception.ts'

/** Sign-ins that stand for connections of their own, in the order in which routing prefers them. */
const ACCOUNT_KINDS = ['tesselwick', 'chatgpt-account', 'claude-account', 'grok-account'] as const
export type AccountKind = (typeof ACCOUNT_KINDS)[number]

const sources = new Map<AccountKind, () => readonly AIProviderConfig[]>()

/**
 * A sign-in joins here with a function that makes its connections from what it holds right now. It is
 * asked for every request, so that a renewed token is carried at once. Answers how to leave again.
 */
export function registerAccountConfigurations(kind: AccountKind, configurations: () => readonly AIProviderConfig[]): () => void {
  sources.set(kind, configurations)
  return () => {
    if (sources.get(kind) === configurations) sources.delete(kind)
  }
}

export function accountConfigurations(): AIProviderConfig[] {
  return ACCOUNT_KINDS.flatMap((kind) => {
    try {
      return sources.get(kind)?.() ?? []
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
