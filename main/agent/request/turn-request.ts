import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ToolSet } from 'ai'
import { isHere } from '../../agent-tools/capabilities/availability.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { providerOptionsForModel } from '../../providers/clients/provider-options.ts'
import { cacheSessionFor, CLIENT_SESSION_ID_HEADER } from '../../platform/headers.ts'
import type { MakeTurnRequest } from '../contracts.ts'

const CLAUDE_ACCOUNT: AIProviderType = 'claude-account'

/** The tools of providers that search the web themselves, by kind of connection. There are none so far. */
export const nativeSearchTools = new Map<AIProviderType, () => ToolSet>()

/**
 * Builds everything in a request except its messages. It is the same for a step and for a question beside it, so that both share the cache.
 */
export const turnRequest: MakeTurnRequest = async ({ aiSDKModel, aside = false, chatId, effort, model, sessionId, tools }) => {
  const nativeTools = nativeSearchTools.get(model.params.provider as AIProviderType)?.()
  const searchesNatively = nativeTools !== undefined || aiSDKModel.provider === CLAUDE_ACCOUNT
  const cacheSession = cacheSessionFor({ chatId, sessionId })
  const providerOptions = providerOptionsForModel(aiSDKModel, {
    effort: effort ?? getWorkspaceConfig().reasoningEffort ?? model.reasoning?.defaultEffort,
    reasoning: model.reasoning,
  })
  if (searchesNatively) {
    providerOptions[CLAUDE_ACCOUNT] = {
      ...providerOptions[CLAUDE_ACCOUNT],
      ...(aside && { aside }),
      builtInTools: ['WebSearch'],
      sessionId,
      ...(cacheSession !== sessionId && { parentSessionId: cacheSession }),
    }
  }
  const own = tools.filter(({ capability, name }) => isHere(capability) && !(searchesNatively && name === TOOL_NAMES.webSearch))
  const definitions = await Promise.all(own.map(async (tool) => [tool.name, await tool.aiSDKTool(chatId, model)] as const))
  return {
    headers: { [CLIENT_SESSION_ID_HEADER]: cacheSession },
    ...(nativeTools && { ownToolNames: new Set(own.map(({ name }) => name)) }),
    providerOptions,
    tools: { ...Object.fromEntries(definitions), ...nativeTools },
  }
}
