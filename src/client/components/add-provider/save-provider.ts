import { ORPCError } from '@orpc/client'
import { AI_GATEWAY_API_KEY_NOT_NEEDED, type NewAIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { getProviderMetadata, PROVIDER_METADATA, type ProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { ConnectionField } from '../../../../main/providers/configurations/connection-problem.ts'
import { typographic } from '../../lib/typographic.ts'
import type { AddProviderAction, AddProviderState } from './add-provider-reducer.ts'
import { fixURL } from './fix-url.ts'

const rankOf = ({ tags, type }: ProviderMetadata) => (type === 'openai-compatible' ? 2 : tags.includes('recommended') ? 0 : 1)

/** The kinds of provider that a person can add by hand, the recommended ones first. */
export const ADDABLE_PROVIDERS: readonly ProviderMetadata[] = PROVIDER_METADATA.filter(({ canAddManually }) => canAddManually).toSorted(
  (one, other) => rankOf(one) - rankOf(other),
)

/** What the form begins with for a kind: the second connection of a kind, and any server, wants a name of its own. */
export function startOf(type: AIProviderType, providers: readonly { type: AIProviderType }[]) {
  const { api, name } = getProviderMetadata(type)
  const isNamed = type !== 'openai-compatible' && !providers.some((provider) => provider.type === type)
  return { baseURL: api.defaultBaseURL, displayName: isNamed ? name : '' }
}

/** What comes along when a key is copied from a mail or a narrow column: blanks, line ends, marks without a width. */
const NOT_OF_KEYS = /[\s\u200B-\u200F\u2060]+/g

/** The connection that the form describes, with the base address as its field should show it. */
export function connectionOf(
  type: AIProviderType,
  { apiKey, baseURL, displayName }: Pick<AddProviderState, 'apiKey' | 'baseURL' | 'displayName'>,
): { config: NewAIProviderConfig; shownURL: string } {
  const { api, requiresAPIKey } = getProviderMetadata(type)
  const address = fixURL(baseURL)
  const config = {
    type,
    apiKey: requiresAPIKey ? apiKey.replace(NOT_OF_KEYS, '') : AI_GATEWAY_API_KEY_NOT_NEEDED,
    // With its kind's own address a connection follows that, should it change.
    ...(address && address !== api.defaultBaseURL && { baseURL: address }),
    ...(displayName.trim() && { displayName: displayName.trim() }),
  }
  return { config, shownURL: address || baseURL }
}

/** What the form changes of a connection, and nothing else: another key or address is checked with its provider. */
export function changeOf(
  { baseURL, displayName, type }: Pick<NewAIProviderConfig, 'baseURL' | 'displayName' | 'type'>,
  state: Pick<AddProviderState, 'apiKey' | 'baseURL' | 'displayName'>,
): { change: Partial<Omit<NewAIProviderConfig, 'type'>>; shownURL: string } {
  const { config, shownURL } = connectionOf(type, state)
  const name = displayName ?? getProviderMetadata(type).name
  const change = {
    ...(getProviderMetadata(type).requiresAPIKey && config.apiKey && { apiKey: config.apiKey }),
    ...((config.baseURL ?? '') !== fixURL(baseURL ?? '') && { baseURL: config.baseURL ?? '' }),
    ...((config.displayName ?? '') !== name && { displayName: config.displayName ?? '' }),
  }
  return { change, shownURL }
}

/** What a refused save says. A name or an address that is taken is final; a failed check can be passed over. */
export function refusalOf(error: unknown): Extract<AddProviderAction, { type: 'SET_ERROR' }> {
  const refusal = error instanceof ORPCError && error.defined ? error : undefined
  return {
    type: 'SET_ERROR',
    message: refusal ? typographic(refusal.message) : 'Failed to validate provider',
    field: (refusal?.data as { field?: ConnectionField } | undefined)?.field,
    allowBypass: refusal !== undefined && refusal.code !== 'BAD_REQUEST',
    validationFailed: true,
  }
}

/** Whether a refusal is about what stands under "Name and address". */
export const isOfAdvanced = ({ field }: { field?: ConnectionField }): boolean => field === 'baseURL' || field === 'displayName'
