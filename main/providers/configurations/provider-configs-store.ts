import { existsSync } from 'node:fs'
import {
  AI_GATEWAY_API_KEY_NOT_NEEDED,
  AIProviderConfigIdSchema,
  AIProviderConfigSchema,
  publicAddress,
  type AIProviderConfig,
  type AIProviderConfigId,
} from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { z } from 'zod'
import { publisher } from '../../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { KEY_STORE_NAMES, openKeyStore, whyKeysAreLocked, workspaceKeysDir } from '../../base/keys/key-file.ts'

const ProviderConfigsStoreSchema = z.object({
  /** The connections that the person added, in that order. */
  providers: z.array(AIProviderConfigSchema).default([]),
  /** The connections that are turned off. */
  disabled: z.array(AIProviderConfigIdSchema).default([]),
})
type ProviderConfigsStore = SettingsStore<z.infer<typeof ProviderConfigsStoreSchema>>
type Stores = { open: ProviderConfigsStore; sealed: ProviderConfigsStore }

let opened: { folder: string; stores: Stores } | undefined

function stores(): Stores {
  const folder = workspaceKeysDir()
  if (opened?.folder === folder) return opened.stores
  const sealed = openKeyStore({
    name: KEY_STORE_NAMES.providerConfigs,
    title: 'the provider key store',
    lost: 'its provider keys',
    schema: ProviderConfigsStoreSchema,
    folder,
  })
  const open = createSettingsStore({
    folder: getWorkspaceConfig().workspaceMachineDir,
    name: 'local-providers',
    schema: ProviderConfigsStoreSchema,
    title: 'the connections without a key',
  })
  for (const store of [sealed, open]) store.onChange(() => publisher.publish('provider-config.updated', null))
  opened = { folder, stores: { open, sealed } }
  return opened.stores
}

/**
 * The encrypted store, with the connections that have a key and the list of those turned off. Every change is published as
 * `provider-config.updated`.
 */
export const getProviderConfigsStore = (): ProviderConfigsStore => stores().sealed

/**
 * Whether a connection contains a secret. Those without one, such as a model server on this computer, are stored unencrypted, so that they
 * also work without a keyring.
 */
export function holdsSecret({ apiKey, baseURL }: Pick<AIProviderConfig, 'apiKey' | 'baseURL'>): boolean {
  return (apiKey !== '' && apiKey !== AI_GATEWAY_API_KEY_NOT_NEEDED) || (baseURL !== undefined && publicAddress(baseURL) !== baseURL)
}

/** How long a window waits for a keyring that is asking the person, before it shows only what is available without it. */
const KEYRING_ANSWERS_WITHIN_MS = 5_000

/** Settles once it is certain which connections are saved. When the app starts, the keyring may answer later than a window asks. */
export async function connectionsReadable(): Promise<void> {
  if (!existsSync(getProviderConfigsStore().file)) return
  await withinTimeout(Promise.resolve(keyProtector().answered?.()), KEYRING_ANSWERS_WITHIN_MS)
}

/** Why new keys can't be saved, worded for the person. Undefined if they can. Waits while the keyring is asking the person. */
export async function whyKeysAreNotSaved(): Promise<string | undefined> {
  await keyProtector().answered?.({ createsKeyring: false })
  const state = keyProtector().available()
  return state.ok || state.isNotCreated ? undefined : new KeysNotSavableError().message
}

/** Why connections with a key can't be read, worded for the person. Undefined if there are none. */
export const whyConnectionsAreLocked = (): string | undefined => whyKeysAreLocked(getProviderConfigsStore().file)

/** All connections that the person added, in that order: their ids sort by time. */
export function storedConnections(): AIProviderConfig[] {
  const { open, sealed } = stores()
  // If the app ended while a connection was being given a key, it is in both stores. The encrypted one is newer.
  const byId = new Map([...open.get('providers'), ...sealed.get('providers')].map((config) => [config.id, config]))
  return Array.from(byId.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
}

/** The ids of connections that are turned off, including accounts. */
export function disabledConnections(): AIProviderConfigId[] {
  const { open, sealed } = stores()
  return [...sealed.get('disabled'), ...open.get('disabled')]
}

const homesOf = (id: AIProviderConfigId) => {
  const { open, sealed } = stores()
  return [sealed, open].filter((store) => store.get('providers').some((config) => config.id === id))
}

/** Stores a connection, replacing any with the same id. Throws if it contains a secret and there is no keyring. */
export function saveConnection(config: AIProviderConfig) {
  const { open, sealed } = stores()
  const [before] = homesOf(config.id)
  const home = holdsSecret(config) ? sealed : (before ?? open)
  const others = home.get('providers')
  if (before === home) {
    home.set(
      'providers',
      others.map((other) => (other.id === config.id ? config : other)),
    )
    return
  }
  const isDisabled = before?.get('disabled').includes(config.id)
  home.change({ providers: [...others, config], ...(isDisabled && { disabled: [...home.get('disabled'), config.id] }) })
  if (before) forget(before, config.id)
}

export function removeConnection(id: AIProviderConfigId) {
  for (const home of homesOf(id)) forget(home, id)
}

function forget(store: ProviderConfigsStore, id: AIProviderConfigId) {
  store.change({
    disabled: store.get('disabled').filter((other) => other !== id),
    providers: store.get('providers').filter((other) => other.id !== id),
  })
}

export function setConnectionEnabled(id: AIProviderConfigId, enabled: boolean) {
  const { open, sealed } = stores()
  const [home = sealed] = homesOf(id)
  for (const store of [open, sealed]) {
    const others = store.get('disabled').filter((other) => other !== id)
    store.set('disabled', store === home && !enabled ? [...others, id] : others)
  }
}
