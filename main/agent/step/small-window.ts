import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isLocalServer } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { noteSmallWindow, noteWholeRequest } from '../../notices/record.ts'
import { fetchAtAnyPace } from '../../providers/proxy/fetch-at-any-pace.ts'

/** More than any model gets out of a token on average, so a request never seems longer than it is. */
const CHARACTERS_PER_TOKEN = 6
/** Lower counts aren't windows: the server counted only what it hadn't read before. */
const SMALLEST_WINDOW = 1024
const PICTURE = /"data:[^"]*"/g

/**
 * Notices servers that silently drop the beginning of a request that is too long for them, and with it what the agent is. They count far
 * fewer tokens than were sent. Call `judge` only after a session's first request, because a server may leave out what it remembers.
 */
export function createWindowWatch(model: AIGatewayModel) {
  const provider = model.params.provider as AIProviderType
  const isWatched = provider === 'openai-compatible' || isLocalServer(provider)
  let sent = 0
  return {
    fetch: (async (input, init) => {
      if (isWatched && typeof init?.body === 'string') sent = init.body.replace(PICTURE, '').length
      return fetchAtAnyPace(input, init)
    }) satisfies typeof fetch,
    judge(counted = 0) {
      if (counted < SMALLEST_WINDOW) return
      if (counted >= sent / CHARACTERS_PER_TOKEN) noteWholeRequest(model.uri, counted)
      else noteSmallWindow(model.uri, { counted, model: model.name, server: provider })
    },
  }
}
