import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { activityTelemetry } from '@tesselwick/workspace/lib/activity/requests/activity-telemetry.ts'
import type { RequestCall } from '@tesselwick/workspace/lib/activity/requests/record-activity.ts'
import type { TelemetryOptions } from 'ai'
import { getWorkspaceConfig } from './workspace-config.ts'

type Call = Omit<RequestCall, 'connection'> & { model: AIGatewayModel }

/** Makes the model client record a call in the log of requests, with the connection that it uses. */
export function requestTelemetry({ model, ...call }: Call): TelemetryOptions {
  const connections = getWorkspaceConfig().getAIProviderConfigs?.()
  return activityTelemetry({ ...call, connection: connections?.find(({ id }) => id === model.params.providerConfigId) })
}
