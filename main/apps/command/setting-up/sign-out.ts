import type { AppManifest } from '../../../../src/shared/apps/manifest.ts'
import { withoutVersion } from '../../connections/credentials.ts'
import { readConnection, requireAppsConfig } from '../../connections/standing.ts'
import { appChanged } from '../../stores/app-changed.ts'

/** A key still holds once a package is upgraded. */
const placeOf = (manifest: AppManifest) =>
  manifest.type === 'mcp-local' ? `${manifest.runtime} ${withoutVersion(manifest.package)}` : `${manifest.type} ${manifest.url}`
const authOf = (manifest: AppManifest) => (manifest.type === 'web' ? 'web' : manifest.auth.kind)

/** What the person gave for one place and one way of signing in holds for no other. Answers the sentence that tells of it, or nothing. */
export function signOutWhereReachChanged(slug: string, before: AppManifest, after: AppManifest): string {
  const isSamePlace = placeOf(before) === placeOf(after)
  if (isSamePlace && authOf(before) === authOf(after)) return ''
  const apps = requireAppsConfig()
  if (!apps.getCredential(slug) && !readConnection(slug) && !apps.oauth?.store.getTokens(slug)) return ''
  apps.disconnect(slug)
  appChanged(slug)
  return ` It connects ${isSamePlace ? 'another way' : 'somewhere else'} now, so the key or sign-in it had is cleared and the user signs in again: ask with connect_app.`
}
