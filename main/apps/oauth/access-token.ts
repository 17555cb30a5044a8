import { OAuthError, OAuthErrorCode, refreshAuthorization } from '@modelcontextprotocol/client'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import type { AppTokens } from '../../base/apps-config.ts'
import { credentialOrigin } from '../connections/credentials.ts'
import { requireAppsConfig } from '../connections/standing.ts'
import { catalogApiSignInClient } from '../directory/lookup.ts'
import { describeMcpFailure } from '../mcp/failures.ts'
import { fetchForMcp } from '../mcp/fetch.ts'
import { keptTokens, signInServer } from './api-sign-in-server.ts'
import { RefreshFailedError, SignInNeededError } from './errors.ts'

/** A token that would expire during the request counts as expired. */
const EXPIRES_SOON_MS = 60_000

type AccessTokenRequest = {
  slug: string
  manifest: AppManifestOf<'api'>
  /** A token that the service has rejected, so another one is needed. */
  refused?: string
  signal?: AbortSignal
}

/**
 * Returns the token for a request to an API. Throws `SignInNeededError`, or `RefreshFailedError` if the refresh failed but the sign-in is
 * still valid.
 */
export async function apiAccessToken({ manifest, refused, signal, slug }: AccessTokenRequest): Promise<string> {
  const tokens = tokensOf(slug, manifest)
  if (!tokens) throw new SignInNeededError(slug)
  const isSpent = tokens.access_token === refused || (tokens.refresh_token !== undefined && endsSoon(tokens))
  return isSpent ? untilAborted(refresh({ slug, manifest, tokens }), signal) : tokens.access_token
}

/** Stored tokens are used only for the place that the person signed in to. */
function tokensOf(slug: string, manifest: AppManifestOf<'api'>): AppTokens | undefined {
  const stored = requireAppsConfig().oauth?.store.getTokens(slug)
  return stored?.origin === credentialOrigin(manifest) ? stored.value : undefined
}

type Refresh = Pick<AccessTokenRequest, 'manifest' | 'slug'> & { tokens: AppTokens }

async function refresh({ manifest, slug, tokens }: Refresh): Promise<string> {
  const { oauth } = requireAppsConfig()
  const client = catalogApiSignInClient(slug, manifest)
  if (!oauth || !client || !tokens.refresh_token) throw new SignInNeededError(slug)
  const replaced = () => {
    const now = tokensOf(slug, manifest)
    return now && now.refresh_token !== tokens.refresh_token ? now : undefined
  }
  try {
    const renewed = await refreshAuthorization(client.authorizationEndpoint, {
      metadata: signInServer(client, oauth.relayTokenUrl),
      clientInformation: { client_id: client.clientId },
      refreshToken: tokens.refresh_token,
      fetchFn: fetchForMcp,
    })
    // If the person signed out or in again meanwhile, that takes precedence.
    const now = tokensOf(slug, manifest)
    if (now?.refresh_token === tokens.refresh_token)
      oauth.store.saveTokens(slug, { origin: credentialOrigin(manifest), value: keptTokens(renewed) })
    return replaced()?.access_token ?? renewed.access_token
  } catch (cause) {
    if (!(cause instanceof OAuthError && cause.code === OAuthErrorCode.InvalidGrant))
      throw new RefreshFailedError({ slug, manifest, description: describeMcpFailure(cause), cause })
    const other = replaced()
    if (other) return other.access_token
    throw new SignInNeededError(slug, cause)
  }
}

const endsSoon = ({ expires_at: expiresAt }: AppTokens) => typeof expiresAt === 'number' && expiresAt - EXPIRES_SOON_MS < Date.now()
