import { ORPCError } from '@orpc/client'
import { AI_GATEWAY_API_KEY_NOT_NEEDED, type NewAIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import {
  getProviderMetadata,
  PROVIDER_METADATA,
  providerOfKey,
  type ProviderMetadata,
} from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { ConnectionField } from '../../../../../main/providers/configurations/connection-problem.ts'
import { typographic } from '../../../kit/tools/typographic.ts'
import type { AddProviderAction, AddProviderState } from './add-provider-reducer.ts'
import { fixURL } from './fix-url.ts'

const rankOf = ({ tags, type }: ProviderMetadata) => (type === 'openai-compatible' ? 2 : tags.includes('recommended') ? 0 : 1)

/** The kinds of provider that a person can add by hand, the recommended ones first. */
export const ADDABLE_PROVIDERS: readonly ProviderMetadata[] = PROVIDER_METADATA.filter(({ canAddManually }) => canAddManually).toSorted(
  (one, other) => rankOf(one) - rankOf(other),
)

/**
 * The form's initial state for a kind of provider. A second connection of the same kind needs a name of its own, and so does any server.
 */
export function startOf(type: AIProviderType, providers: readonly { type: AIProviderType }[]) {
  const { api, name } = getProviderMetadata(type)
  const isNamed = type !== 'openai-compatible' && !providers.some((provider) => provider.type === type)
  return { baseURL: api.defaultBaseURL, displayName: isNamed ? name : '' }
}

/** Blanks, line breaks and zero-width characters that get copied along with a key from a mail or a narrow column. */
const NOT_OF_KEYS = /[\s\u200B-\u200F\u2060]+/g

/** The connection that the form describes, with the base address as its field should show it. */
export function connectionFromForm(
  type: AIProviderType,
  { apiKey, baseURL, displayName }: Pick<AddProviderState, 'apiKey' | 'baseURL' | 'displayName'>,
): { config: NewAIProviderConfig; shownURL: string } {
  const { api, requiresAPIKey } = getProviderMetadata(type)
  const address = fixURL(baseURL, { hasKey: requiresAPIKey })
  const config = {
    type,
    apiKey: requiresAPIKey ? apiKey.replace(NOT_OF_KEYS, '') : AI_GATEWAY_API_KEY_NOT_NEEDED,
    // A connection on the default address saves none, so that it follows if the default changes.
    ...(address && address !== api.defaultBaseURL && { baseURL: address }),
    ...(displayName.trim() && { displayName: displayName.trim() }),
  }
  return { config, shownURL: address || baseURL }
}

/** Only the properties that the form changes, because a new key or address is checked with the provider. */
export function connectionChangeOf(
  { baseURL, displayName, type }: Pick<NewAIProviderConfig, 'baseURL' | 'displayName' | 'type'>,
  state: Pick<AddProviderState, 'apiKey' | 'baseURL' | 'displayName'>,
): { change: Partial<Omit<NewAIProviderConfig, 'type'>>; shownURL: string } {
  const { config, shownURL } = connectionFromForm(type, state)
  const { name: usualName, requiresAPIKey } = getProviderMetadata(type)
  const name = displayName ?? usualName
  const change = {
    ...(requiresAPIKey && config.apiKey && { apiKey: config.apiKey }),
    ...((config.baseURL ?? '') !== fixURL(baseURL ?? '', { hasKey: requiresAPIKey }) && { baseURL: config.baseURL ?? '' }),
    ...((config.displayName ?? '') !== name && { displayName: config.displayName ?? '' }),
  }
  return { change, shownURL }
}

type Refusal = Extract<AddProviderAction, { type: 'SET_ERROR' }>

/** The error to show for another provider's key, before this one gets to see it. A server of the person's own may take any key. */
export function refusalOfKey({ apiKey, baseURL, type }: NewAIProviderConfig): Refusal | undefined {
  const { api, name } = getProviderMetadata(type)
  const maker = baseURL || !api.defaultBaseURL ? undefined : providerOfKey(apiKey)
  if (!maker || maker.type === type) return undefined
  const message = `This key is from ${maker.name}, not from ${name}. Add it as “${maker.name}” instead.`
  return { type: 'SET_ERROR', message, field: 'apiKey', allowBypass: true, validationFailed: true }
}

/** The error to show for a refused save. A name or address that is already taken is final, but a failed check can be skipped. */
export function refusalOf(error: unknown): Refusal {
  const refusal = error instanceof ORPCError && error.defined ? error : undefined
  return {
    type: 'SET_ERROR',
    message: refusal ? typographic(refusal.message) : 'Couldn’t check the provider',
    field: (refusal?.data as { field?: ConnectionField } | undefined)?.field,
    allowBypass: refusal !== undefined && refusal.code !== 'BAD_REQUEST',
    validationFailed: true,
  }
}

/** Whether the error is about a field under "Name and address". */
export const isOfAdvanced = ({ field }: { field?: ConnectionField }): boolean => field === 'baseURL' || field === 'displayName'
