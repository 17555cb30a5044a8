import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { generateModelName } from '@tesselwick/ai-gateway/lib/model-name.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { foldMarks } from '@tesselwick/shared/folding.ts'
import { boundedFuzzy, fuzzyPlaces } from '../../../kit/find/bounded-fuzzy.ts'
import { sortByName } from './connections.ts'

// Helps a person choose the model for new chats from a long list.

type ModelGroup = { label: string; models: readonly AIGatewayModel[] }

/** With more suggestions than this, they form a list of their own. */
const SUGGESTED_MOST = 5

/** Returns the default model: the one that is already set, otherwise the one that the main process would choose. */
export function recommendedModel(models: readonly AIGatewayModel[], defaultURI: AIGatewayModelURI | undefined): AIGatewayModel | undefined {
  const defaults = models.filter(({ tags }) => tags.includes('default'))
  return (
    models.find(({ uri }) => uri === defaultURI) ??
    defaults.find(isAuto) ??
    defaults.find(({ author }) => author === OUR_MODELS.author) ??
    defaults.find(({ params }) => params.provider === OUR_MODELS.providerType) ??
    defaults.at(0) ??
    models.find(({ tags }) => tags.includes('recommended')) ??
    models.at(0)
  )
}

const matcher = boundedFuzzy({ intraMode: 1 })
/** Makers whose names can't be derived from their slugs. */
const MAKER_NAMES: Record<string, string | undefined> = {
  mistralai: 'Mistral',
  nvidia: 'NVIDIA',
  openai: 'OpenAI',
  'x-ai': 'xAI',
  xai: 'xAI',
}
const makerOf = ({ author, maker }: AIGatewayModel) => maker?.trim() || (MAKER_NAMES[author] ?? generateModelName(author))

/**
 * Groups a long list by connection or, if there is only one, by maker. Without a search, the list begins with the models that suit most
 * people.
 */
export function longListGroups({
  models,
  query,
  recommended,
}: {
  models: readonly AIGatewayModel[]
  query: string
  recommended?: AIGatewayModel
}): ModelGroup[] {
  const connections = new Set(models.map(({ params }) => params.providerConfigId))
  const labelOf = connections.size > 1 ? ({ providerName }: AIGatewayModel) => providerName.trim() : makerOf
  const words = query.trim()
  if (words) {
    const names = models.map(({ name }) => foldMarks(name.trim()))
    return groupedBy(
      fuzzyPlaces(matcher, names, words).map(({ place }) => models[place]),
      labelOf,
    )
  }
  const tagged = (tag: AIGatewayModel['tags'][number]) => models.filter(({ tags }) => tags.includes(tag))
  const suggested = Array.from(new Set([...(recommended ? [recommended] : []), ...tagged('default'), ...tagged('recommended')])).slice(
    0,
    SUGGESTED_MOST,
  )
  const rest = groupedBy(sortByName(models.filter((model) => !suggested.includes(model))), labelOf)
  return suggested.length ? [{ label: 'Suggested', models: suggested }, ...rest] : rest
}

/** Groups models by label, and sorts the groups by it. */
const groupedBy = (models: readonly AIGatewayModel[], labelOf: (model: AIGatewayModel) => string): ModelGroup[] =>
  Array.from(Map.groupBy(models, labelOf), ([label, own]) => ({ label, models: own })).toSorted((one, other) =>
    one.label.localeCompare(other.label),
  )

/** Returns the first `most` models of all groups together. */
export function firstModels(groups: readonly ModelGroup[], most: number): ModelGroup[] {
  const before = groups.map((_, place) => groups.slice(0, place).reduce((count, { models }) => count + models.length, 0))
  return groups
    .map(({ label, models }, place) => ({ label, models: models.slice(0, Math.max(0, most - before[place])) }))
    .filter(({ models }) => models.length)
}
