import { AIProviderConfigIdSchema, AIProviderConfigSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { publisher } from '../../base/publisher.ts'
import type { SettingsStore } from '../../base/settings-store.ts'
import { KEY_STORE_NAMES, openKeyStore, workspaceKeysDir } from './key-file.ts'

export const ProviderConfigsStoreSchema = z.object({
  /** What the person added, in the order added. */
  providers: z.array(AIProviderConfigSchema).default([]),
  /** Those switched off. */
  disabled: z.array(AIProviderConfigIdSchema).default([]),
})
export type ProviderConfigsStore = SettingsStore<z.infer<typeof ProviderConfigsStoreSchema>>

let opened: { folder: string; store: ProviderConfigsStore } | undefined

/** The connections that the person added to the open workspace. Every change is told as `provider-config.updated`. */
export function getProviderConfigsStore(): ProviderConfigsStore {
  const folder = workspaceKeysDir()
  if (opened?.folder === folder) return opened.store
  const store = openKeyStore({
    name: KEY_STORE_NAMES.providerConfigs,
    title: 'the provider key store',
    lost: 'its provider keys',
    schema: ProviderConfigsStoreSchema,
    folder,
  })
  store.onChange(() => publisher.publish('provider-config.updated', null))
  opened = { folder, store }
  return store
}
