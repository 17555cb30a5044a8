import type { AppOAuthStore } from '../../base/apps-config.ts'

/**
 * A store for one sign-in, with a state and verifier of its own that end with it. Otherwise two sign-ins of one app, or a command running
 * beside one, would overwrite each other's in the shared store. Once the sign-in is given up, nothing more is saved.
 */
export function withOwnTransient(store: AppOAuthStore, givenUp?: AbortSignal): AppOAuthStore {
  const own = new Map<string, { state?: string; codeVerifier?: string }>()
  const keep = (slug: string, fields: { state?: string; codeVerifier?: string }) => void own.set(slug, { ...own.get(slug), ...fields })
  return {
    ...store,
    saveState: (slug, state) => keep(slug, { state }),
    getState: (slug) => own.get(slug)?.state,
    saveCodeVerifier: (slug, codeVerifier) => keep(slug, { codeVerifier }),
    getCodeVerifier: (slug) => own.get(slug)?.codeVerifier,
    clearTransient: (slug) => void own.delete(slug),
    saveTokens(slug, tokens) {
      if (!givenUp?.aborted) store.saveTokens(slug, tokens)
    },
    saveClient(slug, client) {
      if (!givenUp?.aborted) store.saveClient(slug, client)
    },
  }
}
