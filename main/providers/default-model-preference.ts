import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { liveRead } from '../base/live-read.ts'
import { workspacePreferences } from '../base/preferences.ts'
import { publisher } from '../base/publisher.ts'

/** The model for new chats. */
export const getDefaultModelURI = (): AIGatewayModelURI | undefined => workspacePreferences().get('defaultModelURI')
export const setDefaultModelURI = (modelURI: AIGatewayModelURI) => workspacePreferences().set('defaultModelURI', modelURI)

/** Yields null if there is none, so that a window can tell this from not knowing yet. */
export const liveDefaultModelURI = (signal?: AbortSignal) =>
  liveRead({
    changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)],
    read: () => getDefaultModelURI() ?? null,
    signal,
  })
