/*
 * Joins the stores of connections, keys and sign-ins into one object of small functions. Each
 * function fetches its store anew when it is called, so the object outlives a change of workspace.
 * Reads of keys and sign-ins first check the keyring and throw while it is locked, whereas
 * connections are read without that check.
 */
import type { AppOAuthStore, AppsConfig } from '../../base/apps-config.ts'
import { platformServices } from '../../platform/services.ts'
import { AUTH_CALLBACK_PATHS, getAuthServerPort } from '../../platform/sign-in/callbacks.ts'
import { whyKeysAreLocked } from '../../base/keys/key-file.ts'
import { KeysLockedError } from '../../base/keys/key-protector.ts'
import {
  forgetApp,
  getAppConnectionsStore,
  getAppCredentialsStore,
  getAppOAuthStore,
  omitFlowKeys,
  ownEntry,
  type AppOAuthFlow,
} from './apps-stores.ts'

/** What other rooms may know about this computer's apps: connections, keys and sign-ins. */
export function createAppsConfig(): AppsConfig {
  return {
    connections: connectionsFromStore(getAppConnectionsStore),
    // The reason for the key file wins. The sign-in file is looked at only if the first has none.
    whyLocked: () => whyKeysAreLocked(getAppCredentialsStore().file) ?? whyKeysAreLocked(getAppOAuthStore().file),
    getCredential: (slug) => ownEntry(readable(getAppCredentialsStore()).get('credentials'), slug),
    setCredential: (slug, credential) =>
      getAppCredentialsStore().set('credentials', { ...getAppCredentialsStore().get('credentials'), [slug]: credential }),
    disconnect: forgetApp,
    oauth: {
      redirectUrl() {
        const port = getAuthServerPort()
        if (port === null) throw new Error('Auth server port is not set')
        return `http://127.0.0.1:${port}${AUTH_CALLBACK_PATHS.app}`
      },
      relayRedirectUrl: (service) => relayUrl(service, 'callback'),
      relayTokenUrl: (service) => relayUrl(service, 'token'),
      store: oauthStore,
    },
  }
}

/**
 * Takes the function that finds the store, not the store itself, so that every call reaches the
 * workspace that is open then.
 */
export const connectionsFromStore = (store: typeof getAppConnectionsStore): AppsConfig['connections'] => ({
  get: (slug) => ownEntry(store().get('connections'), slug),
  set: (slug, connection) => store().set('connections', { ...store().get('connections'), [slug]: connection }),
  list: () => store().get('connections'),
})

/**
 * Encoding keeps a service's name within one segment of the path: "a/b" becomes "a%2Fb".
 */
const relayUrl = (service: string, route: string) =>
  `${platformServices().apiBaseUrl()}/apps/sign-in/${encodeURIComponent(service)}/${route}`

/** While the keyring is locked, a store looks as if it were empty. */
function readable<Store extends { file: string }>(store: Store): Store {
  const why = whyKeysAreLocked(store.file)
  if (why) throw new KeysLockedError(why)
  return store
}

/**
 * An app without an entry gets an empty flow, so the getters below return undefined for it.
 */
const flowOf = (slug: string): AppOAuthFlow => ownEntry(readable(getAppOAuthStore()).get('flows'), slug) ?? {}
/** Tokens count even if the disk refuses them, because those that they replace may work only once. */
const change = (slug: string, fields: AppOAuthFlow) =>
  getAppOAuthStore().hold((state) => ({ flows: { ...state.flows, [slug]: { ...ownEntry(state.flows, slug), ...fields } } }))

/**
 * All fields of an app share one entry, and a save replaces only its own field. That field is
 * replaced whole: a refresh token that is to survive must be in the new tokens.
 */
const oauthStore: AppOAuthStore = {
  saveState: (slug, state) => change(slug, { state }),
  getState: (slug) => flowOf(slug).state,
  saveCodeVerifier: (slug, codeVerifier) => change(slug, { codeVerifier }),
  getCodeVerifier: (slug) => flowOf(slug).codeVerifier,
  clearTransient: (slug) => omitFlowKeys(slug, ['state', 'codeVerifier']),
  getTokens: (slug) => flowOf(slug).tokens,
  saveTokens: (slug, tokens) => change(slug, { tokens }),
  getClient: (slug) => flowOf(slug).client,
  saveClient: (slug, client) => change(slug, { client }),
}
