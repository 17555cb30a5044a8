import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../base/settings-store.ts'
import { getWorkspaceConfig, type ModelRoutesStore } from '../base/workspace-config.ts'

const ModelRoutesSchema = z.object({ routes: z.record(z.string(), AIProviderConfigIdSchema).default({}) })

let opened: { folder: string; store: SettingsStore<z.infer<typeof ModelRoutesSchema>> } | undefined

function store() {
  const folder = getWorkspaceConfig().workspaceMachineDir
  if (opened?.folder !== folder)
    opened = { folder, store: createSettingsStore({ folder, name: 'model-routes', schema: ModelRoutesSchema }) }
  return opened.store
}

/** Remembers which connection this computer uses for a model whose own connection it doesn't have. Stored per computer, not per chat. */
export const diskModelRoutes: ModelRoutesStore = {
  read: () => store().get('routes'),
  remember: (key, id) => store().set('routes', { ...store().get('routes'), [key]: id }),
}
