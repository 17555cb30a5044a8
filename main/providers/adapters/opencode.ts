import { baseURLWithDefault, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { refuse, refuseFor, type FailedCheck } from '../configurations/connection-problem.ts'
import { fetchWithKey } from '../model-lists/list-requests.ts'
import { compatibleListReader, named } from './openai-compatible.ts'
import type { ProviderAdapter } from './provider-adapter.ts'

export const openCodeAdapter: ProviderAdapter = {
  readModels: (config) => fetchAndParseOpenCodeModels(config),
  verifyKey: (config) => verifyOpenCodeApiKey(config, baseURLWithDefault(config)),
  async makeClients(config, workspaceServerURL, { fetch }) {
    const { createOpenCodeLanguageModel } = await import('../clients/opencode.ts')
    return createOpenCodeLanguageModel(config, workspaceServerURL, fetch)
  },
}

const OPENCODE_AUTHORS: [prefix: RegExp, author: string][] = [
  [/^claude-/, 'anthropic'],
  [/^(?:gpt-|o\d)/, 'openai'],
  [/^gemini-/, 'google'],
  [/^grok-/, 'x-ai'],
  [/^muse-/, 'meta'],
  [/^glm-/, 'z-ai'],
  [/^kimi-/, 'moonshotai'],
  [/^minimax-/, 'minimax'],
  [/^qwen/, 'qwen'],
  [/^deepseek-/, 'deepseek'],
]
const openCodeAuthor = (id: string) => OPENCODE_AUTHORS.find(([prefix]) => prefix.test(id))?.[1] ?? 'opencode'

/** OpenCode names itself as the owner of every model, and the time of the request as its date. */
const fetchAndParseOpenCodeModels = compatibleListReader((id) => ({ ...named(openCodeAuthor(id), id), created: undefined }))

/** OpenCode lists its models without a key. Only the usage of the Go plan requires the key, which works for both kinds. */
async function verifyOpenCodeApiKey(config: AIProviderConfig, baseURL: string): Promise<Result<true, FailedCheck>> {
  const isGo = config.type === 'opencode-go'
  const answer = await fetchWithKey(config, `${baseURL}${isGo ? '' : '/go'}/v1/usage`, { cache: false })
  if (answer.ok) return ok(true)
  const { status } = answer.error
  if (status === undefined || status === 401) return refuseFor(config, 'Couldn’t check the OpenCode API key', answer.error)
  if (status === 403 && isGo) return refuse('This OpenCode key has no Go subscription', { cause: answer.error, field: 'apiKey' })
  // Newer keys are handled by another service with an unpublished API, so none of them is rejected here.
  return ok(true)
}
