import type { AuthorizationServerMetadata, OAuthTokens } from '@modelcontextprotocol/client'
import type { AppsConfig, AppTokens } from '../../base/apps-config.ts'
import type { ApiSignInClient } from '../directory/lookup.ts'

/** The platform's addresses. It stands between this computer and the services that know it as their client. */
export type RelayAddresses = Pick<NonNullable<AppsConfig['oauth']>, 'relayRedirectUrl' | 'relayTokenUrl'>

/** The service's sign-in metadata, but with the platform as the place where codes and refreshes are redeemed. */
export const signInServer = (
  { authorizationEndpoint, service }: ApiSignInClient,
  relayTokenUrl: RelayAddresses['relayTokenUrl'],
): AuthorizationServerMetadata => ({
  issuer: new URL(authorizationEndpoint).origin,
  authorization_endpoint: authorizationEndpoint,
  token_endpoint: relayTokenUrl(service),
  response_types_supported: ['code'],
  code_challenge_methods_supported: ['S256'],
})

/** What is stored of a token endpoint's answer. The answer gives a lifetime in seconds, which becomes a time of expiry. */
export const keptTokens = (tokens: OAuthTokens): AppTokens => ({
  ...tokens,
  ...(tokens.expires_in !== undefined && { expires_at: Date.now() + tokens.expires_in * 1000 }),
})
