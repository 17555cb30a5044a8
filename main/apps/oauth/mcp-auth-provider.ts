import { randomUUID } from 'node:crypto'
import type {
  OAuthClientProvider,
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import type { AppOAuthStore } from '../../base/apps-config.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { credentialOrigin } from '../connections/credentials.ts'
import { SignInAgainError } from './errors.ts'
import { discoverWithTokenUrl, mcpSignInClient, type McpSignInClient } from './mcp-sign-in-client.ts'
import { withOwnTransient } from './own-transient.ts'

type McpSignIn = {
  client: McpSignInClient
  /** The one place that the tokens may go to. */
  origin: string
  /** In place of the rights that the server asks for. */
  scope?: string | undefined
  slug: string
  /** `withOwnTransient` gives each sign-in one of its own. */
  store: AppOAuthStore
  /** Shows the person the page on which they sign in. */
  open: (authorizationUrl: URL) => void | Promise<void>
  /** Only uses and refreshes tokens, and has no browser come back. */
  isForCommand?: boolean
}

/**
 * What the MCP library asks about one sign-in: made for each, and kept until its browser came back. The app's client with the server is
 * stored only together with tokens, since tokens serve no other client: a sign-in that nobody finished takes nothing from the one before.
 */
export function createMcpAuthProvider({ client, isForCommand = false, open, origin, scope, slug, store }: McpSignIn): OAuthClientProvider {
  const { redirectUrl, registered } = client
  let discovery: OAuthDiscoveryState | undefined
  let newClient: StoredOAuthClientInformation | undefined
  let isRedeeming = false
  // What a refresh goes by. Another call may refresh or sign out meanwhile: what that one leaves in the store stays.
  let inUse: string | undefined
  let refusedClient: string | undefined
  let refusedToken: string | undefined

  const storedTokens = () => {
    const stored = store.getTokens(slug)
    return stored?.origin === origin && tokenOf(stored.value) !== refusedToken ? (stored.value as StoredOAuthTokens) : undefined
  }
  /** The server takes only the address that the client was registered with, and the port in it may be another one by now. */
  const fitsAddress = (known: StoredOAuthClientInformation) => !('redirect_uris' in known) || known.redirect_uris.includes(redirectUrl)
  const storedClient = () => {
    const stored = store.getClient(slug) as StoredOAuthClientInformation | undefined
    return stored && stored.client_id !== refusedClient && (isForCommand || fitsAddress(stored)) ? stored : undefined
  }
  return {
    redirectUrl,
    clientMetadata: {
      client_name: 'Tesselwick',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      ...(scope && { scope }),
    },
    // Its warnings quote what servers answered.
    sdkLogger: {},
    state() {
      const state = registered ? `${registered.statePrefix}.${randomUUID()}` : randomUUID()
      store.saveState(slug, state)
      return state
    },
    clientInformation: () => (registered ? { client_id: registered.clientId } : (newClient ?? storedClient())),
    ...(!registered && { saveClientInformation: (information) => void (newClient = information) }),
    tokens(refreshing) {
      // Another client's refresh token, sent by this one, could cost the person the sign-in that stands.
      const isOfOther = refreshing && newClient && newClient.client_id !== store.getClient(slug)?.['client_id']
      const tokens = isOfOther ? undefined : storedTokens()
      if (refreshing) inUse = tokens && tokenOf(tokens)
      return tokens
    },
    saveTokens(tokens) {
      const stored = storedTokens()
      if (!isRedeeming && (stored && tokenOf(stored)) !== inUse) return
      if (newClient) store.saveClient(slug, newClient)
      store.saveTokens(slug, { origin, value: tokens })
      isRedeeming = false
    },
    saveCodeVerifier: (verifier) => store.saveCodeVerifier(slug, verifier),
    codeVerifier() {
      isRedeeming = true
      const verifier = store.getCodeVerifier(slug)
      if (!verifier) throw new Error(`No PKCE code verifier stored for app "${slug}"; start the sign-in again.`)
      return verifier
    },
    async discoveryState() {
      if (!discovery && registered?.tokenExchange) discovery = await discoverWithTokenUrl(registered.tokenExchange)
      return discovery
    },
    saveDiscoveryState: (state) => void (discovery = state),
    invalidateCredentials(what) {
      if (what === 'client' || what === 'all') {
        refusedClient = (newClient ?? storedClient())?.client_id
        newClient = undefined
      }
      if (what === 'tokens' || what === 'all') refusedToken = inUse
      if (what === 'discovery' || what === 'all') discovery = undefined
    },
    redirectToAuthorization(url) {
      for (const [name, value] of Object.entries(registered?.authorizationParams ?? {})) url.searchParams.set(name, value)
      if (scope) url.searchParams.set('scope', scope)
      return open(url)
    },
  }
}

const tokenOf = ({ access_token: access, refresh_token: refresh }: { access_token: string; refresh_token?: string | undefined }) =>
  refresh ?? access

/**
 * Lets a command use and refresh a sign-in. It can show nobody a page and wait for them, so it never begins one. Nothing for other ways of
 * signing in, and where nobody can sign in to apps.
 */
export function mcpAuthProviderForCommand(slug: string, manifest: AppManifestOf<'mcp'>): OAuthClientProvider | undefined {
  const { auth } = manifest
  const oauth = getWorkspaceConfig().apps?.oauth
  if (auth.kind !== 'oauth' || !oauth) return undefined
  const client = mcpSignInClient({ ...oauth, redirectUrl: addressIfAny(oauth.redirectUrl), serverUrl: manifest.url })
  const refuse = () => {
    throw new SignInAgainError(slug, manifest)
  }
  const provider = createMcpAuthProvider({
    client,
    isForCommand: true,
    open: refuse,
    origin: credentialOrigin(manifest),
    scope: auth.scope ?? client.registered?.scope,
    slug,
    store: withOwnTransient(oauth.store),
  })
  return {
    ...provider,
    async clientInformation(context) {
      // Without this the app would register itself with the server for a sign-in that cannot begin.
      const information = await provider.clientInformation(context)
      return information && (await provider.tokens())?.refresh_token ? information : refuse()
    },
  }
}

/** A refresh needs no way back, which is missing where no port was free. */
function addressIfAny(redirectUrl: () => string): string {
  try {
    return redirectUrl()
  } catch {
    return 'http://127.0.0.1/'
  }
}
