import type { AppManifest } from '../../../../src/shared/apps/manifest.ts'
import { withoutVersion } from '../../connections/credentials.ts'
import { readConnection, requireAppsConfig } from '../../connections/standing.ts'
import { appChanged } from '../../stores/app-changed.ts'

/** The version is left out: a key stays valid when the package is upgraded. */
const placeOf = (manifest: AppManifest) =>
  manifest.type === 'mcp-local' ? `${manifest.runtime} ${withoutVersion(manifest.package)}` : `${manifest.type} ${manifest.url}`
const authOf = (manifest: AppManifest) => (manifest.type === 'web' ? 'web' : manifest.auth.kind)

/**
 * Removes the person's key or sign-in if the app's address or way of signing in has changed, since they gave it for the old one only.
 * Returns a sentence that says so, or undefined.
 */
export function signOutWhereReachChanged(slug: string, before: AppManifest, after: AppManifest): string {
  const isSamePlace = placeOf(before) === placeOf(after)
  if (isSamePlace && authOf(before) === authOf(after)) return ''
  const apps = requireAppsConfig()
  // While the keyring is locked, only the connection tells whether the person has given anything.
  const hasKeys = () => !apps.whyLocked() && Boolean(apps.getCredential(slug) ?? apps.oauth?.store.getTokens(slug))
  if (!readConnection(slug) && !hasKeys()) return ''
  apps.disconnect(slug)
  appChanged(slug)
  return ` It connects ${isSamePlace ? 'another way' : 'somewhere else'} now, so the key or sign-in it had is cleared and the user signs in again: ask with connect_app.`
}
