import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { providerRow } from '@tesselwick/ai-gateway/lib/providers.ts'
import { AI_GATEWAY_API_PATH } from '../server/gateway-context.ts'

type Addressed = Pick<AIProviderConfig, 'baseURL' | 'type'>

/** The provider's own address for a path of its API. */
export function apiURL({ config, path }: { config: Addressed; path: string }): string {
  const base = baseURLWithDefault(config)
  const { folders = {} } = providerRow(config.type).api
  const start = Object.keys(folders).find((one) => path.startsWith(one))
  if (start === undefined) return base + path
  // People enter the address with or without its version.
  const below = folders[start] ? base.replace(/\/v1$/, '') : base
  return below + folders[start] + path.slice(start.length)
}

/** The provider's own address for a path of its OpenAI-compatible API. */
export function openAICompatibleURL({ config, path }: { config: Addressed; path: string }): string {
  return baseURLWithDefault(config) + openAIFolder(config) + path
}

/** The folder of the OpenAI-compatible API below a connection's base address. */
export function openAIFolder(config: Addressed): string {
  return providerRow(config.type).api.openAIFolder ?? (WITH_VERSION.test(baseURLWithDefault(config)) ? '' : '/v1')
}

/** Some makers have a later version, or a subfolder for OpenAI's format: `/api/v3`, `/v1beta/openai`. */
const WITH_VERSION = /\/v\d+(?:beta)?(?:\/openai)?$/

/** The address that a connection's model clients use. It tells the proxy which connection is meant. */
export function internalURL({ config, workspaceServerURL }: { config: Pick<AIProviderConfig, 'id'>; workspaceServerURL: string }): string {
  return `${workspaceServerURL}${AI_GATEWAY_API_PATH}/${encodeURIComponent(config.id)}`
}

/** Reads the connection, and the provider's path and query, from a request's path below the gateway's. */
export function readInternalURL(url: string): { id: string; path: string; query: string } {
  const { pathname, search } = new URL(url)
  const [, id = '', path = ''] = /^\/([^/]+)(.*)$/.exec(pathname.slice(AI_GATEWAY_API_PATH.length)) ?? []
  return { id: decodeURIComponent(id), path, query: search }
}
