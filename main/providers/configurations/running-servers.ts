import {
  AI_GATEWAY_API_KEY_NOT_NEEDED,
  AIProviderConfigIdSchema,
  type AIProviderConfig,
} from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { isLocalServer, PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { z } from 'zod'
import { fetchOpenAICompatibleModels } from '../model-lists/list-requests.ts'

/** A server that was found on this computer at its default address. */
type RunningServer = { type: AIProviderConfig['type']; models: number }

const ListSchema = z.object({ data: z.array(z.unknown()).nullable() })

/** Looks for model servers on this computer, so that people needn't know their addresses. */
export async function findRunningServers(
  places = PROVIDER_METADATA.filter(({ type }) => isLocalServer(type)).map(({ api, type }) => ({ type, baseURL: api.defaultBaseURL })),
): Promise<RunningServer[]> {
  const found = await Promise.all(
    places.map(async ({ baseURL, type }) => {
      const id = AIProviderConfigIdSchema.parse(type)
      const config = { id, type, baseURL, apiKey: AI_GATEWAY_API_KEY_NOT_NEEDED, cacheIdentifier: '' }
      const answer = await fetchOpenAICompatibleModels(config, { cache: false })
      const list = ListSchema.safeParse(answer.ok ? answer.value : undefined)
      return list.success ? [{ type, models: list.data.data?.length ?? 0 }] : []
    }),
  )
  return found.flat()
}
