import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'

/** Limited, because each connection that fails makes the caller wait longer. */
const MAX_CONFIGS = 5

/** A person has only one of each. A second one would use the same plan. */
const ACCOUNTS: readonly AIProviderType[] = ['chatgpt-account', 'grok-account']

type Selection = {
  configs: readonly AIProviderConfig[]
  /** The chat's own connection. */
  preferredProviderConfig?: Pick<AIProviderConfig, 'id' | 'type'> | undefined
  /** The kinds that can do it, best first. */
  providerTypePriority: readonly AIProviderType[]
}

/** The connections to try for a task outside the chat, best first: the chat's own, if it can do this, then one of each kind. */
export function selectProviderConfigs({
  configs,
  preferredProviderConfig: preferred,
  providerTypePriority,
}: Selection): AIProviderConfig[] {
  const isSupported = preferred !== undefined && providerTypePriority.includes(preferred.type)
  const first = isSupported
    ? (configs.find(({ id }) => id === preferred.id) ?? configs.findLast(({ type }) => type === preferred.type))
    : undefined
  const selected = first ? [first] : []
  for (const type of providerTypePriority) {
    if (selected.length >= MAX_CONFIGS) break
    const isTaken = ACCOUNTS.includes(type) && selected.some((config) => config.type === type)
    const next = configs.find((config) => config.type === type && !selected.includes(config))
    if (next && !isTaken && type !== 'claude-account') selected.push(next)
  }
  return selected
}
