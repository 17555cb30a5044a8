import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { byProvider } from '../adapters/adapters.ts'
import type { ModelClient } from './client-maker.ts'
import { levelsOf, resolveEffort, type Dialect, type ProviderOptions } from './reasoning-effort.ts'

type Reasoning = AIGatewayModel['reasoning']

/** OpenAI's models whose thoughts come back sealed, to be sent again with the next request. */
const ENCRYPTED_REASONING_MODEL_ID = /^(?:~?[\w-]+\/)?(?:gpt-(?:[5-9]|\d{2})(?!.*-chat)|o\d)/

/** What a request tells the model's provider beyond the messages. */
export function providerOptionsForModel(
  model: ModelClient | string,
  { effort, reasoning }: { effort?: string; reasoning?: Reasoning } = {},
): ProviderOptions {
  if (typeof model === 'string') return {}
  const isResponses = model.provider === 'openai.responses'
  const options: ProviderOptions = {}
  if (isResponses) {
    // Of a reply that the provider keeps, the client would send back no more than its number: another account and another
    // server know of none, and OpenAI forgets it after a month.
    options.openai = { store: false }
    if (ENCRYPTED_REASONING_MODEL_ID.test(model.modelId)) options.openai.include = ['reasoning.encrypted_content']
  }
  if (model.provider === 'xai.responses') options.xai = { store: false }
  if (effort) {
    for (const [provider, more] of Object.entries(reasoningProviderOptions(model, effort, reasoning))) {
      options[provider] = { ...options[provider], ...more }
    }
  }
  // The adapter knows OpenAI's models by their bare ids, and takes any other for one that does not think.
  if (isResponses && model.modelId.includes('/') && reasoning) {
    options.openai = { ...options.openai, forceReasoning: true, reasoningSummary: 'auto' }
  }
  return options
}

/** By the name that a client gives its provider. */
const DIALECTS: Readonly<Record<string, Dialect>> = Object.assign({}, ...Object.values(byProvider(({ dialects }) => dialects)))
const compatibleDialect: Dialect = {
  levels: levelsOf('none', 'low', 'medium', 'high'),
  tell: (reasoningEffort) => ({ openaiCompatible: { reasoningEffort } }),
}

/** OpenAI's own list says nothing of reasoning, but these are what all its thinking models take; the Pro ones know no less than the most. */
const openAIReasoning = (modelId: string): Reasoning => ({
  efforts: /-pro\b/.test(modelId) ? ['high'] : ['low', 'medium', 'high'],
  enabledByDefault: true,
  mandatory: true,
})

/** A model that is not known to think is asked for no effort: many providers refuse the question. */
function reasoningProviderOptions({ modelId, provider }: ModelClient, effort: string, described: Reasoning): ProviderOptions {
  const isOpenAI = provider === 'openai.responses' && ENCRYPTED_REASONING_MODEL_ID.test(modelId)
  const reasoning = described ?? (isOpenAI ? openAIReasoning(modelId) : undefined)
  const { levels, tell } = DIALECTS[provider] ?? compatibleDialect
  const word = reasoning && resolveEffort({ effort, levels, reasoning })
  return word ? tell(word) : {}
}
