import type { AppOAuthStore } from '../../base/apps-config.ts'

/**
 * The store for one sign-in: its state and verifier are its own, and end with it. Two sign-ins of one app, or a command that runs beside
 * one, would overwrite each other's in the store that they share. Once the sign-in was given up, it saves nothing any more.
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
