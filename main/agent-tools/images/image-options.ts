import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { platformOrigin } from '../../platform/from-above.ts'
import { imageParametersDescription, selectImageProviderConfigs } from '../../providers/services/image-parameters.ts'

const connections = () => (hasWorkspaceConfig() ? (getWorkspaceConfig().getAIProviderConfigs?.() ?? []) : [])

/** Without a connection that makes images the agent has the tool only where the person can get one, by signing in to our platform. */
export const mayMakeImages = (): boolean =>
  selectImageProviderConfigs({ callingModel: undefined, configs: connections() }).length > 0 || platformOrigin() !== ''

/** What a chat on this model is told of the parameters of its images. */
export const imageOptionsFor = (model: AIGatewayModel): Promise<string | undefined> =>
  Promise.resolve(mayMakeImages() ? imageParametersDescription({ callingModel: model, configs: connections() }) : undefined)
