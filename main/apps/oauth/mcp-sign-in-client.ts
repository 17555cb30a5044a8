import { discoverOAuthServerInfo, type OAuthDiscoveryState } from '@modelcontextprotocol/client'
import { catalogRegisteredClient } from '../directory/lookup.ts'
import { fetchNamedBy } from '../mcp/fetch.ts'
import type { RelayAddresses } from './api-sign-in-server.ts'

/** As whom the app signs people in to an MCP server, and where their browser comes back to. */
export type McpSignInClient = {
  redirectUrl: string
  /** Absent where the app registers itself with the server. */
  registered?: {
    clientId: string
    /** By which our platform finds the way back to this computer. */
    statePrefix: string
    scope?: string
    authorizationParams?: Readonly<Record<string, string>>
    /** Our platform holds the client's secret, and redeems codes and refreshes. */
    tokenExchange?: { serverUrl: string; tokenUrl: string }
  }
}

/** The directory's client is offered to the very server that it was issued for. */
export function mcpSignInClient({
  redirectUrl,
  relayRedirectUrl,
  relayTokenUrl,
  serverUrl,
}: RelayAddresses & { redirectUrl: string; serverUrl: string }): McpSignInClient {
  const client = catalogRegisteredClient(serverUrl)
  if (!client) return { redirectUrl }
  const { authorizationParams, clientId, scope, service, tokenExchange } = client
  return {
    redirectUrl: relayRedirectUrl(service),
    registered: {
      clientId,
      statePrefix: new URL(redirectUrl).port,
      ...(scope && { scope }),
      ...(authorizationParams && { authorizationParams }),
      ...(tokenExchange === 'api' && { tokenExchange: { serverUrl, tokenUrl: relayTokenUrl(service) } }),
    },
  }
}

/** What the server publishes of its sign-in, with another token endpoint. None is guessed: it would lack the client's secret. */
export async function discoverWithTokenUrl({ serverUrl, tokenUrl }: { serverUrl: string; tokenUrl: string }): Promise<OAuthDiscoveryState> {
  const found = await discoverOAuthServerInfo(serverUrl, { fetchFn: fetchNamedBy(serverUrl) })
  const metadata = found.authorizationServerMetadata
  if (!metadata) throw new Error(`The sign-in server for ${serverUrl} publishes no metadata, so its token endpoint cannot be replaced.`)
  return { ...found, authorizationServerMetadata: { ...metadata, token_endpoint: tokenUrl } }
}
