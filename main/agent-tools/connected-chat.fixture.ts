/*
 * Sets up a test chat whose provider connections lead to one given address. It installs a
 * workspace config, starts the workspace server as an actor with a fresh gateway app, and returns
 * once the server has reported something. It must be called inside a running test, because it
 * registers its own cleanup there.
 */
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { onTestFinished, vi } from 'vitest'
import { createActor } from 'xstate'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { createAIGatewayApp } from '../providers/proxy/gateway-app.ts'
import { workspaceServerLogic } from '../providers/server/workspace-server.ts'
import { createChatDisk } from '../shell/file-system/chat-disk.fixture.ts'

/** Creates a chat with connections of these types, which all lead through the app's proxy to one address. */
export async function createConnectedChat(address: string, types: readonly AIProviderType[], more: Partial<WorkspaceConfig> = {}) {
  const disk = createChatDisk()
  const configs = types.map((type): AIProviderConfig => {
    // These two types get `/v1` after the address, the others the bare address.
    const baseURL = type === 'x-ai' || type === 'grok-account' ? `${address}/v1` : address
    // The type doubles as the id, which is how modelOf finds its connection. Each type should
    // therefore be passed once.
    return { id: AIProviderConfigIdSchema.parse(type), type, apiKey: `key-of-${type}`, baseURL, cacheIdentifier: type }
  })
  const config = {
    ...getWorkspaceConfig(),
    appVersion: '1.0.0',
    captureException() {},
    getAIProviderConfigs: () => configs,
    ...more,
  }
  setWorkspaceConfig(config)
  const reports: unknown[] = []
  const send = (report: unknown) => void reports.push(report)
  const server = createActor(workspaceServerLogic, {
    input: { aiGatewayApp: createAIGatewayApp(), parentRef: { send }, workspaceConfig: config },
  })
  server.start()
  // Registered before the wait, so the server is stopped even if no report comes and the wait
  // times out.
  onTestFinished(() => void server.stop())
  await vi.waitUntil(() => reports.length)
  return { configs, disk }
}

/** A chat's model, with only what the test needs. */
export const modelOf = (type: AIProviderType, providerId = 'model'): AIGatewayModel =>
  ({ features: [], params: { provider: type, providerConfigId: type }, providerId }) as unknown as AIGatewayModel
