import { AIProviderConfigIdSchema, type AIProviderConfigId } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../base/settings-store.ts'
import { getWorkspaceConfig, type ModelRoutesStore } from '../base/workspace-config.ts'

const ModelRoutesSchema = z.object({ allowed: z.record(z.string(), z.array(AIProviderConfigIdSchema)).default({}) })

let opened: { folder: string; store: SettingsStore<z.infer<typeof ModelRoutesSchema>> } | undefined

function store() {
  const folder = getWorkspaceConfig().workspaceMachineDir
  if (opened?.folder !== folder)
    opened = { folder, store: createSettingsStore({ folder, name: 'model-routes', schema: ModelRoutesSchema }) }
  return opened.store
}

/** Stored per computer, not per chat: the answer for one chat of a connection holds for all of them. */
export const diskModelRoutes: ModelRoutesStore = { read: () => store().get('allowed') }

/** Lets a connection continue the chats of one that can't be used here. */
export function allowToContinue({ from, through }: { from: AIProviderConfigId; through: AIProviderConfigId }): void {
  const allowed = store().get('allowed')
  const before = Object.hasOwn(allowed, from) ? allowed[from] : []
  store().set('allowed', { ...allowed, [from]: [through, ...before.filter((id) => id !== through)] })
}
