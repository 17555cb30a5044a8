import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { platformOrigin } from '../../platform/services.ts'
import { imageParametersDescription, selectImageProviderConfigs } from '../../providers/services/image-parameters.ts'

const connections = () => (hasWorkspaceConfig() ? (getWorkspaceConfig().getAIProviderConfigs?.() ?? []) : [])

/**
 * Whether the agent has the image tool. Without a connection that makes images, it needs the platform, where the person can sign in to get
 * one.
 */
export const mayMakeImages = (): boolean =>
  selectImageProviderConfigs({ callingModel: undefined, configs: connections() }).length > 0 || platformOrigin() !== ''

/** Returns what a chat with this model is told about image parameters. */
export const imageOptionsFor = (model: AIGatewayModel): Promise<string | undefined> =>
  Promise.resolve(mayMakeImages() ? imageParametersDescription({ callingModel: model, configs: connections() }) : undefined)
