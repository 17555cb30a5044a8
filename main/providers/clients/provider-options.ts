import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { byProvider } from '../adapters/adapters.ts'
import type { ModelClient } from './client-maker.ts'
import { effortLevelsOf, resolveEffort, type Dialect, type ProviderOptions } from './reasoning-effort.ts'

type Reasoning = AIGatewayModel['reasoning']

/** OpenAI's models that return encrypted reasoning, to be sent again with the next request. */
const ENCRYPTED_REASONING_MODEL_ID = /^(?:~?[\w-]+\/)?(?:gpt-(?:[5-9]|\d{2})(?!.*-chat)|o\d)/

/** The options for the model's provider, in addition to the messages. */
export function providerOptionsForModel(
  model: ModelClient | string,
  { effort, reasoning }: { effort?: string; reasoning?: Reasoning } = {},
): ProviderOptions {
  if (typeof model === 'string') return {}
  const isResponses = model.provider === 'openai.responses'
  const options: ProviderOptions = {}
  if (isResponses) {
    // For a stored reply, the client would send back only its id, which other accounts and servers don't know, and which OpenAI forgets
    // after a month.
    options.openai = { store: false }
    if (ENCRYPTED_REASONING_MODEL_ID.test(model.modelId)) options.openai.include = ['reasoning.encrypted_content']
  }
  if (model.provider === 'xai.responses') options.xai = { store: false }
  if (effort) {
    for (const [provider, more] of Object.entries(reasoningProviderOptions(model, effort, reasoning))) {
      options[provider] = { ...options[provider], ...more }
    }
  }
  // The library recognizes OpenAI's models only by their plain ids, and takes any other for one without reasoning.
  if (isResponses && model.modelId.includes('/') && reasoning) {
    options.openai = { ...options.openai, forceReasoning: true, reasoningSummary: 'auto' }
  }
  return options
}

/** By the client's name for its provider. */
const DIALECTS: Readonly<Record<string, Dialect>> = Object.assign({}, ...Object.values(byProvider(({ dialects }) => dialects)))
const compatibleDialect: Dialect = {
  levels: effortLevelsOf('none', 'low', 'medium', 'high'),
  tell: (reasoningEffort) => ({ openaiCompatible: { reasoningEffort } }),
}

/** OpenAI's list doesn't describe reasoning, but all its reasoning models accept these efforts. Pro models accept only the highest. */
const openAIReasoning = (modelId: string): Reasoning => ({
  efforts: /-pro\b/.test(modelId) ? ['high'] : ['low', 'medium', 'high'],
  enabledByDefault: true,
  mandatory: true,
})

/** Sets no effort unless the model is known to support reasoning, since many providers reject the option. */
function reasoningProviderOptions({ modelId, provider }: ModelClient, effort: string, described: Reasoning): ProviderOptions {
  const isOpenAI = provider === 'openai.responses' && ENCRYPTED_REASONING_MODEL_ID.test(modelId)
  const reasoning = described ?? (isOpenAI ? openAIReasoning(modelId) : undefined)
  const { levels, tell } = DIALECTS[provider] ?? compatibleDialect
  const word = reasoning && resolveEffort({ effort, levels, reasoning })
  return word ? tell(word) : {}
}
