import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { liveRead } from '../base/live-read.ts'
import { workspacePreferencesIn } from '../base/preferences.ts'
import { publisher } from '../base/publisher.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'

const preferences = () => workspacePreferencesIn(getWorkspaceConfig().workspaceMachineDir)

/** The model that new chats start on. */
export const getDefaultModelURI = (): AIGatewayModelURI | undefined => preferences().get('defaultModelURI')
export const setDefaultModelURI = (modelURI: AIGatewayModelURI) => preferences().set('defaultModelURI', modelURI)

export const liveDefaultModelURI = (signal?: AbortSignal) =>
  liveRead({ changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)], read: getDefaultModelURI, signal })
