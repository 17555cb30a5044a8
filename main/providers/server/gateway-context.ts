/*
 * Turns the workspace's configuration into the variables that a request to a model provider
 * carries in its Hono context. GatewayEnv gives handlers the types of these variables and of the
 * Node bindings.
 */
import os from 'node:os'
import type { HttpBindings } from '@hono/node-server'
import type { CaptureContext } from '../../base/capture-exception.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import { APP_CLIENT_NAME_OSTREL } from '../../platform/headers.ts'

/** The workspace server's path for requests to model providers. */
export const AI_GATEWAY_API_PATH = '/ai-gateway'

export type ClientInfo = { clientArch: string; clientName: string; clientPlatform: string; clientVersion: string }

/** What the workspace server adds to each request to a provider. */
type GatewayContext = Pick<
  WorkspaceConfig,
  'credentialsRefused' | 'hostedLimiter' | 'refreshExpiredCredentials' | 'reportPlatformRefusal'
> & {
  captureException: (error: unknown, context?: CaptureContext) => void
  clientInfo: ClientInfo
  getAIProviderConfigs: NonNullable<WorkspaceConfig['getAIProviderConfigs']>
}
export type GatewayEnv = { Bindings: HttpBindings; Variables: GatewayContext }

export function gatewayContext(config: WorkspaceConfig): GatewayContext {
  return {
    // The caller's context is spread last, so an `area` of its own replaces `ai-gateway`, and
    // without a context only the default is reported.
    captureException: (error, context) => config.captureException(error, { area: 'ai-gateway', ...context }),
    clientInfo: {
      clientArch: process.arch,
      clientName: APP_CLIENT_NAME_OSTREL,
      clientPlatform: os.platform(),
      clientVersion: config.appVersion,
    },
    credentialsRefused: config.credentialsRefused,
    // The configuration may lack this function, in which case handlers get an empty list and
    // needn't check. It is looked up again at each call.
    getAIProviderConfigs: () => config.getAIProviderConfigs?.() ?? [],
    hostedLimiter: config.hostedLimiter,
    refreshExpiredCredentials: config.refreshExpiredCredentials,
    reportPlatformRefusal: config.reportPlatformRefusal,
  }
}
