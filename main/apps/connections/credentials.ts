import { signsInDirectly, type AppAuth, type AppInfo, type AppManifest } from '../../../src/shared/apps/manifest.ts'
import { KeysLockedError } from '../../base/keys/key-protector.ts'
import { requireAppsConfig } from './standing.ts'

type CredentialLookup =
  | { kind: 'locked' | 'missing' }
  | { kind: 'moved'; savedFor: string; sendsTo: string }
  | { kind: 'ok'; value: string }

/** The only place that a manifest's key may be sent to. The person saw it when they gave the key. */
export function credentialOrigin(manifest: AppManifest): string {
  switch (manifest.type) {
    case 'api':
    case 'mcp':
      return new URL(manifest.url).origin
    // The key stays valid when the package is upgraded.
    case 'mcp-local':
      return `${manifest.runtime}-package:${withoutVersion(manifest.package)}`
    case 'web':
      return new URL(manifest.signIn ?? manifest.url).origin
  }
}

/** Removes the version from a package specifier: "@scope/name@1.2", "name[extra]==1.2" or "name@1.2". */
export const withoutVersion = (specifier: string): string => specifier.replace(/(?<=[^@])(?:@|==|\[).*$/, '')

export function lookupAppCredential(slug: string, manifest: AppManifest): CredentialLookup {
  const { getCredential, whyLocked } = requireAppsConfig()
  if (whyLocked()) return { kind: 'locked' }
  const stored = getCredential(slug)
  if (!stored) return { kind: 'missing' }
  const sendsTo = credentialOrigin(manifest)
  return stored.origin === sendsTo ? { kind: 'ok', value: stored.value } : { kind: 'moved', savedFor: stored.origin, sendsTo }
}

const takesKey = (manifest: AppManifest) => manifest.type !== 'web' && manifest.auth.kind !== 'none' && manifest.auth.kind !== 'oauth'

/** Why the app can't be used before the person unlocks the keyring, worded for them. Undefined if it can, or if it needs no key. */
export const whyAppIsLocked = (manifest: AppManifest): string | undefined =>
  takesKey(manifest) || signsInDirectly(manifest) ? requireAppsConfig().whyLocked() : undefined

/** The same for the agent, which would otherwise ask for another key or sign-in. */
export const lockedForAgent = (slug: string): string =>
  `"${slug}" can't be used right now: this computer's keyring is locked, so the app's key or sign-in can't be read. It isn't lost, so don't ask for another one. Only the user can unlock the keyring; the app works again once they have.`

/**
 * The app's key, or undefined if it takes none. Throws a `KeysLockedError` if the keyring is locked, and a message for the agent if the key
 * is missing or was given for another place.
 */
export function requireAppCredential(slug: string, manifest: AppManifest): string | undefined {
  const locked = whyAppIsLocked(manifest)
  if (locked) throw new KeysLockedError(locked)
  if (!takesKey(manifest)) return undefined
  const found = lookupAppCredential(slug, manifest)
  if (found.kind === 'ok') return found.value
  throw new Error(
    found.kind === 'moved'
      ? movedCredential('key', slug, found)
      : `"${slug}" has no key stored. Ask the user for one with connect_app, then \`tesselwick app test ${slug}\` after the note.`,
  )
}

/** Such a key is never sent: the person has to see the new place first. */
const movedCredential = (noun: 'key' | 'sign-in', slug: string, { savedFor, sendsTo }: { savedFor: string; sendsTo: string }) =>
  `The ${noun} of "${slug}" was saved for ${savedFor}, but its setup now sends to ${sendsTo}. Ask the user with connect_app, who then sees the new place.`

/** Why a pasted key could never be sent, worded for the person. Undefined if it can. */
export function unsendableCredential(manifest: AppManifest, key: string): string | undefined {
  if (manifest.type === 'web') return undefined
  const { kind } = manifest.auth
  const isRefused = kind === 'bearer' || kind === 'header' ? /[^\t\x20-\x7e\x80-\xff]/.test(key) : kind === 'env' && key.includes('\0')
  return isRefused
    ? 'The key has a character in it that can’t be sent, often an invisible one picked up while copying. Copy the key again and paste it here.'
    : undefined
}

export function applyAuth(auth: AppAuth, credential: string | undefined, headers: Headers, url: URL): void {
  if (credential === undefined) return
  if (auth.kind === 'basic') headers.set('authorization', `Basic ${userInfo(auth, credential)}`)
  else if (auth.kind === 'bearer' || auth.kind === 'oauth') headers.set('authorization', `Bearer ${credential}`)
  else if (auth.kind === 'header') headers.set(auth.header, credential)
  else if (auth.kind === 'query') url.searchParams.set(auth.param, credential)
}

/** Without a user, a key with a colon is the whole pair, as many services hand it out. A key without one is the user name. */
export function userInfo({ user }: { user?: string | undefined }, credential: string): string {
  const pair = user !== undefined ? `${user}:${credential}` : credential.includes(':') ? credential : `${credential}:`
  return Buffer.from(pair).toString('base64')
}

export type AppToReach = Pick<AppInfo, 'manifest' | 'slug'>
