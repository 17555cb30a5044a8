import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { ModelClient } from './client-maker.ts'

/** How much a model thinks before it answers, from least to most. */
const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
type ReasoningEffort = (typeof REASONING_EFFORTS)[number]

/** A provider's names for the efforts that it supports. */
type EffortLevels = Partial<Record<ReasoningEffort, string>>
export const effortLevelsOf = (...words: ReasoningEffort[]): EffortLevels => Object.fromEntries(words.map((word) => [word, word]))

/** What a request tells a provider in addition to the messages, by client. */
export type ProviderOptions = Record<string, NonNullable<Parameters<ModelClient['doStream']>[0]['providerOptions']>[string]>
export type Dialect = { levels: EffortLevels; tell: (word: string) => ProviderOptions }

/** Their documentation says that a request with another effort than the last one doesn't find it in the prompt cache. */
const CACHED_WITH_EFFORT: ReadonlySet<string> = new Set(['anthropic', 'openai'])

/**
 * How much a model should think about a short question that goes on from a cached conversation. Undefined means as much as in the
 * conversation: reading all of it again would cost more than the thinking saves.
 */
export const effortBeside = ({ author, params: { provider } }: Pick<AIGatewayModel, 'author' | 'params'>): ReasoningEffort | undefined =>
  provider !== OUR_MODELS.providerType && CACHED_WITH_EFFORT.has(author) ? undefined : 'low'

type Reasoning = Pick<NonNullable<AIGatewayModel['reasoning']>, 'efforts' | 'mandatory'>

/** If a list names no efforts, any is passed on, and the provider uses the nearest that it has. */
const supports = ({ efforts }: Reasoning, word: string) => !efforts.length || efforts.includes(word)

/** The provider's name for an effort. If the provider or the model doesn't have that one, uses the next lower one. */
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
