import { createOpenAI, type OpenAIProvider } from '@ai-sdk/openai'
import type { AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { isWorkersAiProviderConfig } from '@tesselwick/ai-gateway/lib/workers-ai.ts'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { adapterSettings } from './client-settings.ts'
import { withReadableReplies } from './readable-replies.ts'
import { repairTransform } from './repair-stream.ts'
import { changeJsonBody } from './json-body.ts'

/** Creates OpenAI's client. For Workers AI, requests and responses are repaired on the way. */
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

/** Makes the arguments of all earlier tool calls JSON objects, since Workers AI rejects a chat with any others. */
export function repairRequestInit(init: RequestInit | undefined): RequestInit | undefined {
  return changeJsonBody(init, ({ messages }) => {
    let isChanged = false
    for (const message of Array.isArray(messages) ? messages : []) {
      const calls: unknown = isRecord(message) && message.tool_calls
      for (const call of Array.isArray(calls) ? calls : []) {
        const called: unknown = isRecord(call) && call.function
        if (!isRecord(called) || typeof called.arguments !== 'string' || isObjectText(called.arguments)) continue
        called.arguments = '{}'
        isChanged = true
      }
    }
    return isChanged
  })
}

function isObjectText(text: string): boolean {
  return isRecord(jsonOf(text))
}
