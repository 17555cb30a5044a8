import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { liveRead } from '../base/live-read.ts'
import { workspacePreferences } from '../base/preferences.ts'
import { publisher } from '../base/publisher.ts'

/** The model that new chats start on. */
export const getDefaultModelURI = (): AIGatewayModelURI | undefined => workspacePreferences().get('defaultModelURI')
export const setDefaultModelURI = (modelURI: AIGatewayModelURI) => workspacePreferences().set('defaultModelURI', modelURI)

/** None is told as null: a window tells it from not knowing yet. */
export const liveDefaultModelURI = (signal?: AbortSignal) =>
  liveRead({
    changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)],
    read: () => getDefaultModelURI() ?? null,
    signal,
  })
