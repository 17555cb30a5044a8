import type { AIGatewayModel, ModelFeature } from '@tesselwick/ai-gateway/lib/model.ts'
import { getModelFeatures } from '@tesselwick/ai-gateway/lib/model-features.ts'
import { addHeuristicTags } from '@tesselwick/ai-gateway/lib/model-tags.ts'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { connectionName, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'

const NEW_FOR_MS = 30 * 24 * 60 * 60_000

/** What a provider's list says about a model. */
export type ListedModel = Partial<Omit<AIGatewayModel, 'canonicalId' | 'params' | 'providerId' | 'providerName' | 'uri'>> & {
  author: string
  canonicalId: string
  name: string
  providerId: string
  /** When the model was released, as an ISO date or in seconds since the epoch. */
  created?: number | string | null
}

/**
 * Creates the catalog's entry for a listed model. Its address may still be one that the catalog can't represent (see
 * `representableModels`).
 */
export function catalogEntry(config: AIProviderConfig, { created, ...listed }: ListedModel): AIGatewayModel {
  const params = { provider: config.type, providerConfigId: config.id }
  const released = releaseOf(created)
  const isNew = released && Date.now() - released.getTime() < NEW_FOR_MS
  const entry: AIGatewayModel = {
    ...listed,
    canonicalId: AIGatewayModelURI.CanonicalIdSchema.parse(listed.canonicalId),
    providerId: listed.providerId as AIGatewayModel['providerId'],
    providerName: connectionName(config),
    params,
    uri: AIGatewayModelURI.format({ ...listed, params }) as AIGatewayModelURI,
    features: listed.features ?? getModelFeatures(listed.canonicalId),
    tags: [...(listed.tags ?? []), ...(isNew ? (['new'] as const) : [])],
    ...(released && { releasedAt: released.toISOString() }),
  }
  return addHeuristicTags(entry, config)
}

/** Larger numbers are milliseconds, which some servers use. */
const LAST_SECOND = 100_000_000_000

/** Servers that don't know a model's date return 0 or nothing. */
function releaseOf(created: ListedModel['created']): Date | undefined {
  if (!created) return undefined
  const date = new Date(typeof created === 'number' && created < LAST_SECOND ? created * 1000 : created)
  return Number.isNaN(date.getTime()) ? undefined : date
}

export function modalityFeatures(given: {
  inputModalities: readonly string[]
  outputModalities: readonly string[]
  /** Whether the provider converts PDFs to text for models that read only text. */
  providerParsesPdfs: boolean
  toolSupport: boolean
}): ModelFeature[] {
  const takes = (kind: string) => given.inputModalities.includes(kind)
  const features: [ModelFeature, boolean][] = [
    ['inputText', takes('text')],
    ['inputFile', takes('file') || (takes('text') && given.providerParsesPdfs)],
    ['inputAudio', takes('audio')],
    ['inputImage', takes('image')],
    ['outputText', given.outputModalities.includes('text')],
    ['tools', given.toolSupport],
  ]
  return features.filter(([, has]) => has).map(([feature]) => feature)
}

/** Prices as in providers' lists: dollars per token, as strings. */
type TokenPricing = {
  prompt?: string
  completion?: string
  /** Higher prices for prompts from a certain size. */
  overrides?: { min_prompt_tokens?: number; prompt?: string }[]
}

/** Dollars per million tokens. Undefined if either price isn't known. */
export function pricingPerMillionTokens({ prompt, completion, overrides = [] }: TokenPricing): AIGatewayModel['pricing'] {
  const [input, output] = [perMillion(prompt), perMillion(completion)]
  if (input === undefined || output === undefined) return undefined
  const steps = overrides.flatMap(({ min_prompt_tokens: size = 0, prompt: price }) =>
    Number.isInteger(size) && size > 0 && (perMillion(price) ?? 0) > input ? [size] : [],
  )
  return { input, output, ...(steps.length && { higherPriceFromPromptTokens: Math.min(...steps) }) }
}

function perMillion(price: string | undefined): number | undefined {
  const dollars = price?.trim() ? Number(price) * 1_000_000 : Number.NaN
  // Rounded, so that 0.00000125 becomes 1.25 and not 1.2499999999999998.
  return dollars >= 0 && Number.isFinite(dollars) ? Number(dollars.toPrecision(12)) : undefined
}
