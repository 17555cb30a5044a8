import { discoverOAuthServerInfo, type OAuthDiscoveryState } from '@modelcontextprotocol/client'
import { catalogRegisteredClient } from '../directory/lookup.ts'
import { fetchNamedBy } from '../mcp/fetch.ts'
import type { RelayAddresses } from './api-sign-in-server.ts'

/** The client as which the app signs people in to an MCP server, and the address to which their browser returns. */
export type McpSignInClient = {
  redirectUrl: string
  /** Absent if the app registers itself with the server. */
  registered?: {
    clientId: string
    /** Tells the platform how to get back to this computer. */
    statePrefix: string
    scope?: string
    authorizationParams?: Readonly<Record<string, string>>
    /** Set if the platform holds the client's secret, and redeems codes and refreshes. */
    tokenExchange?: { serverUrl: string; tokenUrl: string }
  }
}

/** The directory's client is used only for the server that issued it. */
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

/**
 * The server's published sign-in metadata, with another token endpoint. Metadata is never guessed: a guessed endpoint wouldn't go through
 * the platform, which adds the client's secret.
 */
export async function discoverWithTokenUrl({ serverUrl, tokenUrl }: { serverUrl: string; tokenUrl: string }): Promise<OAuthDiscoveryState> {
  const found = await discoverOAuthServerInfo(serverUrl, { fetchFn: fetchNamedBy(serverUrl) })
  const metadata = found.authorizationServerMetadata
  if (!metadata) throw new Error(`The sign-in server for ${serverUrl} publishes no metadata, so its token endpoint cannot be replaced.`)
  return { ...found, authorizationServerMetadata: { ...metadata, token_endpoint: tokenUrl } }
}
