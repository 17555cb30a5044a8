import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { z } from 'zod'
import { liveRead } from '../base/live-read.ts'
import { publisher } from '../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../base/settings-store.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'

// The model that new chats start on. It is one of the workspace's preferences: this store reads and
// writes that one field of their file, and leaves the others as they are.

const DefaultModelSchema = z.object({ defaultModelURI: AIGatewayModelURI.Schema.optional() })

let opened: { folder: string; store: SettingsStore<z.infer<typeof DefaultModelSchema>> } | undefined

function store() {
  const folder = getWorkspaceConfig().workspaceMachineDir
  if (opened?.folder === folder) return opened.store
  const made = createSettingsStore({ folder, name: 'preferences', title: 'workspace preferences', schema: DefaultModelSchema })
  made.onChange(() => publisher.publish('preferences.updated', null))
  opened = { folder, store: made }
  return made
}

export const getDefaultModelURI = (): AIGatewayModelURI | undefined => store().get('defaultModelURI')
export const setDefaultModelURI = (modelURI: AIGatewayModelURI) => store().set('defaultModelURI', modelURI)

export const liveDefaultModelURI = (signal?: AbortSignal) =>
  liveRead({ changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)], read: getDefaultModelURI, signal })
