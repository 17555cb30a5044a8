import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ModelClient } from './client-maker.ts'

/** How much a model thinks before it answers, from least to most. */
const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
type ReasoningEffort = (typeof REASONING_EFFORTS)[number]

/** A provider's own words for the efforts it knows. */
type EffortLevels = Partial<Record<ReasoningEffort, string>>
export const levelsOf = (...words: ReasoningEffort[]): EffortLevels => Object.fromEntries(words.map((word) => [word, word]))

/** What a request tells a provider beyond the messages, by the name of each client. */
export type ProviderOptions = Record<string, NonNullable<Parameters<ModelClient['doStream']>[0]['providerOptions']>[string]>
export type Dialect = { levels: EffortLevels; tell: (word: string) => ProviderOptions }

type Reasoning = Pick<NonNullable<AIGatewayModel['reasoning']>, 'efforts' | 'mandatory'>

/** Lists that name no efforts leave them to the provider, which takes the nearest it has. */
const supports = ({ efforts }: Reasoning, word: string) => !efforts.length || efforts.includes(word)

/** The provider's word for an effort: where it or the model lacks that one, the next below it. */
export function resolveEffort({
  effort,
  levels,
  reasoning,
}: {
  effort: string
  levels: EffortLevels
  reasoning: Reasoning
}): string | undefined {
  const rung = REASONING_EFFORTS.findIndex((known) => known === effort)
  const mustThink = effort === 'none' && reasoning.mandatory
  const order = mustThink ? REASONING_EFFORTS : REASONING_EFFORTS.slice(0, rung + 1).reverse()
  const words = order.map((known) => levels[known])
  return words.find((word) => word !== undefined && !(mustThink && word === 'none') && supports(reasoning, word))
}
