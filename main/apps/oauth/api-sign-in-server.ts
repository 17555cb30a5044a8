import type { AuthorizationServerMetadata, OAuthTokens } from '@modelcontextprotocol/client'
import type { AppsConfig, AppTokens } from '../../base/apps-config.ts'
import type { ApiSignInClient } from '../directory/lookup.ts'

/** Our platform stands between the services that know it as their client and this computer. */
export type RelayAddresses = Pick<NonNullable<AppsConfig['oauth']>, 'relayRedirectUrl' | 'relayTokenUrl'>

/** What the service would publish of its sign-in, with our platform in the place where codes and refreshes are redeemed. */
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

/** A token endpoint's answer says for how many seconds the token serves; what is kept of it, until when. */
export const keptTokens = (tokens: OAuthTokens): AppTokens => ({
  ...tokens,
  ...(tokens.expires_in !== undefined && { expires_at: Date.now() + tokens.expires_in * 1000 }),
})
