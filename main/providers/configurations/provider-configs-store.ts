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
import { canSaveKeys, keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { KEY_STORE_NAMES, openKeyStore, workspaceKeysDir } from '../../base/keys/key-file.ts'

const ProviderConfigsStoreSchema = z.object({
  /** What the person added, in the order added. */
  providers: z.array(AIProviderConfigSchema).default([]),
  /** Those switched off. */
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

/** The sealed store: connections with a key, and what is switched off. Every change is told as `provider-config.updated`. */
export const getProviderConfigsStore = (): ProviderConfigsStore => stores().sealed

/**
 * Connections without any secret, such as a model server on this computer, are kept apart and in the
 * clear: they are there, and can be added, where no keyring is.
 */
export function holdsSecret({ apiKey, baseURL }: Pick<AIProviderConfig, 'apiKey' | 'baseURL'>): boolean {
  return (apiKey !== '' && apiKey !== AI_GATEWAY_API_KEY_NOT_NEEDED) || (baseURL !== undefined && publicAddress(baseURL) !== baseURL)
}

/** How long a window waits for a keyring that is asking the person, before it shows what is there without it. */
const KEYRING_ANSWERS_WITHIN_MS = 5_000

/** Settles once saved connections can be told from none: at the app's start the keyring may answer later than a window asks. */
export async function connectionsReadable(): Promise<void> {
  if (!existsSync(getProviderConfigsStore().file)) return
  await withinTimeout(Promise.resolve(keyProtector().answered?.()), KEYRING_ANSWERS_WITHIN_MS)
}

/** What keeps a new key from being saved, in words for the person; nothing while it can be. Waits while the keyring asks them. */
export async function whyKeysAreNotSaved(): Promise<string | undefined> {
  await keyProtector().answered?.()
  return canSaveKeys() ? undefined : new KeysNotSavableError().message
}

/** What keeps the connections with a key from being read, in words for the person; nothing where there are none. */
export function whyConnectionsAreLocked(): string | undefined {
  const state = keyProtector().available()
  if (state.ok || !existsSync(getProviderConfigsStore().file)) return undefined
  return `Your saved keys can’t be read right now. ${state.why}`
}

/** Every connection that the person added, in the order added: their ids sort by time. */
export function storedConnections(): AIProviderConfig[] {
  const { open, sealed } = stores()
  // One that was just being given a key when the app ended lies in both: the sealed one is the newer.
  const byId = new Map([...open.get('providers'), ...sealed.get('providers')].map((config) => [config.id, config]))
  return Array.from(byId.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
}

/** The ids of connections that are switched off, those of accounts among them. */
export function disabledConnections(): AIProviderConfigId[] {
  const { open, sealed } = stores()
  return [...sealed.get('disabled'), ...open.get('disabled')]
}

const homesOf = (id: AIProviderConfigId) => {
  const { open, sealed } = stores()
  return [sealed, open].filter((store) => store.get('providers').some((config) => config.id === id))
}

/** Keeps a connection, in the place of the one with its id. Throws where it holds a secret and there is no keyring. */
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
