import type { AppAuth, AppInfo, AppManifest } from '../../../src/shared/apps/manifest.ts'
import { requireAppsConfig } from './standing.ts'

type CredentialLookup = { kind: 'missing' } | { kind: 'moved'; savedFor: string; sendsTo: string } | { kind: 'ok'; value: string }

/** The one place that a manifest's key may go. The person saw it when they gave the key. */
export function credentialOrigin(manifest: AppManifest): string {
  switch (manifest.type) {
    case 'api':
    case 'mcp':
      return new URL(manifest.url).origin
    // The key still holds once the package is upgraded.
    case 'mcp-local':
      return `${manifest.runtime}-package:${withoutVersion(manifest.package)}`
    case 'web':
      return new URL(manifest.signIn ?? manifest.url).origin
  }
}

/** "@scope/name@1.2", "name[extra]==1.2" and "name@1.2" without what follows the name. */
export const withoutVersion = (specifier: string): string => specifier.replace(/(?<=[^@])(?:@|==|\[).*$/, '')

export function lookupAppCredential(slug: string, manifest: AppManifest): CredentialLookup {
  const stored = requireAppsConfig().getCredential(slug)
  if (!stored) return { kind: 'missing' }
  const sendsTo = credentialOrigin(manifest)
  return stored.origin === sendsTo ? { kind: 'ok', value: stored.value } : { kind: 'moved', savedFor: stored.origin, sendsTo }
}

const takesKey = (manifest: AppManifest) => manifest.type !== 'web' && manifest.auth.kind !== 'none' && manifest.auth.kind !== 'oauth'

/** The app's key; nothing where it takes none. Throws what the agent is told where the key is missing, or was given for another place. */
export function requireAppCredential(slug: string, manifest: AppManifest): string | undefined {
  if (!takesKey(manifest)) return undefined
  const found = lookupAppCredential(slug, manifest)
  if (found.kind === 'ok') return found.value
  throw new Error(
    found.kind === 'missing'
      ? `"${slug}" has no key stored. Ask the user for one with connect_app, then \`tesselwick app test ${slug}\` after the note.`
      : movedCredential('key', slug, found),
  )
}

/** Never sent on: the person has to see the new place first. */
const movedCredential = (noun: 'key' | 'sign-in', slug: string, { savedFor, sendsTo }: { savedFor: string; sendsTo: string }) =>
  `The ${noun} of "${slug}" was saved for ${savedFor}, but its setup now sends to ${sendsTo}. Ask the user with connect_app, who then sees the new place.`

/** Why a pasted key could never be sent, for the person; nothing where it can. */
export function unsendableCredential(manifest: AppManifest, key: string): string | undefined {
  if (manifest.type === 'web') return undefined
  const { kind } = manifest.auth
  const isRefused = kind === 'bearer' || kind === 'header' ? /[^\t\x20-\x7e\x80-\xff]/.test(key) : kind === 'env' && key.includes('\0')
  return isRefused
    ? 'The key has a character in it that can’t be sent, often an invisible one picked up while copying. Copy the key again and paste it here.'
    : undefined
}

/** Sets the credential on a request that is being built. */
export function applyAuth(auth: AppAuth, credential: string | undefined, headers: Headers, url: URL): void {
  if (credential === undefined) return
  if (auth.kind === 'basic') headers.set('authorization', `Basic ${userInfo(auth, credential)}`)
  else if (auth.kind === 'bearer' || auth.kind === 'oauth') headers.set('authorization', `Bearer ${credential}`)
  else if (auth.kind === 'header') headers.set(auth.header, credential)
  else if (auth.kind === 'query') url.searchParams.set(auth.param, credential)
}

/** A key without a user is the whole pair where it has a colon, as many services hand it out, and the user alone otherwise. */
export function userInfo({ user }: { user?: string | undefined }, credential: string): string {
  const pair = user !== undefined ? `${user}:${credential}` : credential.includes(':') ? credential : `${credential}:`
  return Buffer.from(pair).toString('base64')
}

export type AppToReach = Pick<AppInfo, 'manifest' | 'slug'>
