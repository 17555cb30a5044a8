import { createOpenAI, type OpenAIProvider } from '@ai-sdk/openai'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import { adapterSettings } from './client-settings.ts'
import { withReadableReplies } from './readable-replies.ts'
import { repairRequestInit } from './repair-request.ts'
import { repairTransform } from './repair-stream.ts'

/** OpenAI's own adapter. What Workers AI gets wrong on either way is mended as it passes. */
export function createOpenAISDK(config: AIProviderConfig, workspaceServerURL: string, fetch?: typeof globalThis.fetch): OpenAIProvider {
  const settings = adapterSettings(config, workspaceServerURL, fetch)
  return createOpenAI(isWorkersAiProviderConfig(config) ? { ...settings, fetch: withRepairs(withReadableReplies(fetch)) } : settings)
}

function withRepairs(send: typeof fetch): typeof fetch {
  return async (input, init) => {
    const response = await send(input, repairRequestInit(init))
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
    return isStream && response.body ? new Response(response.body.pipeThrough(repairTransform()), response) : response
  }
}
