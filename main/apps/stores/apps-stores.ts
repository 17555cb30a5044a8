import { existsSync } from 'node:fs'
import { z } from 'zod'
import { AppConnectionSchema, type AppTokens, type BoundToOrigin } from '../../base/apps-config.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { KEY_STORE_NAMES, openKeyStore, workspaceKeysDir } from '../../base/keys/key-file.ts'
import { canSaveKeys, requireSavableKeys } from '../../base/keys/key-protector.ts'

// What the open workspace stores about its apps on this computer. The stores are synchronous, so that nothing can come between reading and
// writing an app's entry.

const ConnectionsSchema = z.object({
  connections: z.record(z.string(), AppConnectionSchema).default({}),
  /** Disconnected apps whose key or sign-in may still be in a file that a locked keyring keeps from being changed. */
  keysToRemove: z.array(z.string()).default([]),
})
const CredentialsSchema = z.object({
  credentials: z.record(z.string(), z.object({ origin: z.string(), value: z.string() })).default({}),
})

/** Everything that is stored for an app's sign-in. */
export type AppOAuthFlow = {
  tokens?: BoundToOrigin<AppTokens>
  state?: string
  codeVerifier?: string
  client?: Record<string, unknown>
}
const FlowsSchema = z.object({
  flows: z
    .record(
      z.string(),
      z.custom<AppOAuthFlow>((flow) => typeof flow === 'object'),
    )
    .default({}),
})

/** The store of the open workspace, opened on first use. */
function ofWorkspace<Value extends object>(open: (folder: string) => SettingsStore<Value>) {
  let opened: { folder: string; store: SettingsStore<Value> } | undefined
  return () => {
    const folder = workspaceKeysDir()
    if (opened?.folder !== folder) opened = { folder, store: open(folder) }
    return opened.store
  }
}

/** The connections in a folder of keys, also for a workspace that hasn't been opened. */
export const appConnectionsIn = (folder: string) =>
  createSettingsStore({ folder, name: 'app-connections', schema: ConnectionsSchema, title: 'app connections' })
export const getAppConnectionsStore = ofWorkspace(appConnectionsIn)
const credentialsStore = ofWorkspace((folder) =>
  openKeyStore({
    folder,
    name: KEY_STORE_NAMES.appCredentials,
    title: 'the app credential store',
    lost: 'the keys saved for apps',
    schema: CredentialsSchema,
  }),
)
const oauthStore = ofWorkspace((folder) =>
  openKeyStore({ folder, name: KEY_STORE_NAMES.appOAuth, title: 'the app OAuth store', lost: "the apps' sign-ins", schema: FlowsSchema }),
)
export function getAppCredentialsStore() {
  removeKeys()
  return credentialsStore()
}
export function getAppOAuthStore() {
  removeKeys()
  return oauthStore()
}

/** Deletes an app's connection, its key and its sign-in. While the keyring is locked, the last two go before anything can read them again. */
export function forgetApp(slug: string): void {
  const { connections, keysToRemove } = getAppConnectionsStore().all()
  getAppConnectionsStore().change({ connections: withoutEntry(connections, slug), keysToRemove: [...keysToRemove, slug] })
  removeKeys()
}

function removeKeys(): void {
  const slugs = getAppConnectionsStore().get('keysToRemove')
  if (!slugs.length) return
  const [credentials, oauth] = [credentialsStore(), oauthStore()]
  // If no key was ever saved, there may be no keyring to write to.
  const [hasKeys, hasFlows] = [existsSync(credentials.file), existsSync(oauth.file)]
  if ((hasKeys || hasFlows) && !canSaveKeys()) return
  if (hasKeys) credentials.hold((now) => ({ credentials: slugs.reduce(withoutEntry, now.credentials) }))
  if (hasFlows) oauth.hold((now) => ({ flows: slugs.reduce(withoutEntry, now.flows) }))
  getAppConnectionsStore().hold((now) => ({ ...now, keysToRemove: now.keysToRemove.filter((slug) => !slugs.includes(slug)) }))
}

export const ownEntry = <Value>(entries: Readonly<Record<string, Value>>, slug: string): Value | undefined =>
  Object.hasOwn(entries, slug) ? entries[slug] : undefined

function withoutEntry<Value>(entries: Readonly<Record<string, Value>>, slug: string): Record<string, Value> {
  const { [slug]: _, ...others } = entries
  return others
}

export function omitFlowKeys(slug: string, keys: readonly (keyof AppOAuthFlow)[]): void {
  const flows = getAppOAuthStore().get('flows')
  const flow = ownEntry(flows, slug)
  if (!flow) return
  requireSavableKeys({ removes: true })
  const left = Object.fromEntries(Object.entries(flow).filter(([key]) => !keys.some((omitted) => omitted === key)))
  getAppOAuthStore().set('flows', { ...flows, [slug]: left })
}
