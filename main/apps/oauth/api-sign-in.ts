import { randomUUID } from 'node:crypto'
import { exchangeAuthorization, startAuthorization } from '@modelcontextprotocol/client'
import type { AppOAuthStore } from '../../base/apps-config.ts'
import type { ApiSignInClient } from '../directory/lookup.ts'
import { fetchForMcp } from '../mcp/fetch.ts'
import { keptTokens, signInServer, type RelayAddresses } from './api-sign-in-server.ts'

/**
 * Creates the page on which the person signs in to an API. The service knows the platform as its client, so the browser returns by way of
 * the platform, which reads this computer's port from the state.
 */
export async function startApiSignIn({
  client,
  redirectUrl: loopback,
  relayRedirectUrl,
  relayTokenUrl,
  slug,
  store,
}: RelayAddresses & {
  client: ApiSignInClient
  /** The address on this computer to which browsers return. */
  redirectUrl: string
  slug: string
  store: AppOAuthStore
}): Promise<{ authorizationUrl: string; redirectUrl: string; state: string }> {
  const redirectUrl = relayRedirectUrl(client.service)
  const state = relayState(loopback)
  store.saveState(slug, state)
  const { authorizationUrl, codeVerifier } = await startAuthorization(client.authorizationEndpoint, {
    metadata: signInServer(client, relayTokenUrl),
    clientInformation: { client_id: client.clientId },
    redirectUrl,
    state,
    ...(client.scope && { scope: client.scope }),
  })
  store.saveCodeVerifier(slug, codeVerifier)
  for (const [name, value] of Object.entries(client.authorizationParams ?? {})) authorizationUrl.searchParams.set(name, value)
  return { authorizationUrl: authorizationUrl.href, redirectUrl, state }
}

/** The platform redirects the browser to the port before the full stop. */
const relayState = (loopback: string): string => `${new URL(loopback).port}.${randomUUID()}`

/** Exchanges the code that a browser brought back for tokens, which are used for `origin` only. The platform adds the client's secret. */
export async function redeemApiSignIn({
  client,
  code,
  origin,
  redirectUrl,
  relayTokenUrl,
  slug,
  store,
}: Pick<RelayAddresses, 'relayTokenUrl'> & {
  client: ApiSignInClient
  code: string
  origin: string
  /** The same one with which the sign-in began. */
  redirectUrl: string
  slug: string
  store: AppOAuthStore
}): Promise<void> {
  const codeVerifier = store.getCodeVerifier(slug)
  if (!codeVerifier) throw new Error(`No PKCE code verifier stored for app "${slug}"; start the sign-in again.`)
  const tokens = await exchangeAuthorization(client.authorizationEndpoint, {
    metadata: signInServer(client, relayTokenUrl),
    clientInformation: { client_id: client.clientId },
    authorizationCode: code,
    codeVerifier,
    redirectUri: redirectUrl,
    fetchFn: fetchForMcp,
  })
  store.saveTokens(slug, { origin, value: keptTokens(tokens) })
}
