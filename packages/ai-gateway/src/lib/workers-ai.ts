/*
 * Recognizes provider addresses that belong to Workers AI and builds the address of its model
 * search. The account id read from the first kind of address is what the second needs.
 */
import type { AIProviderConfig } from './provider-config.ts'

const CLOUDFLARE_API = 'https://api.cloudflare.com'

/** The account id in an OpenAI-compatible Workers AI address, or nothing for any other address. */
export function workersAiAccountId(baseURL: string | undefined): string | undefined {
  // `URL.parse` returns null for a malformed address instead of throwing, so it ends as
  // `undefined` below.
  const url = baseURL ? URL.parse(baseURL) : null
  if (url?.origin !== CLOUDFLARE_API) return undefined
  // The pattern covers the whole path: `/client/v4/accounts/abc/ai/v1/` gives `abc`, but a longer
  // path gives nothing.
  return /^\/client\/v4\/accounts\/([\w-]+)\/ai\/v1\/?$/.exec(url.pathname)?.[1]
}

export function isWorkersAiProviderConfig({ baseURL, type }: Pick<AIProviderConfig, 'baseURL' | 'type'>): boolean {
  return type === 'openai-compatible' && workersAiAccountId(baseURL) !== undefined
}

type Search = { hide_experimental?: boolean; page?: number; per_page?: number; task?: string }

export function workersAiModelsSearchUrl(accountId: string, { hide_experimental, page, per_page, task }: Search): string {
  const url = new URL(`/client/v4/accounts/${encodeURIComponent(accountId)}/ai/models/search`, CLOUDFLARE_API)
  url.searchParams.set('format', 'openrouter')
  if (task) url.searchParams.set('task', task)
  if (hide_experimental) url.searchParams.set('hide_experimental', 'true')
  // Page 1 gives the same address as no page at all.
  if (page !== undefined && page > 1) url.searchParams.set('page', String(page))
  if (per_page !== undefined) url.searchParams.set('per_page', String(per_page))
  return url.href
}
