import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'

/** A connection's models as the menu shows them. */
export type ModelGroup = {
  id: string
  name: string
  type: string
  models: AIGatewayModel[]
  /** How many more match that are not drawn. */
  hidden: number
}

/** Some connections list hundreds of models: past these a person types. */
const MOST_SHOWN = 40

/** The models to choose from by connection, those that are put forward first. The one in use is always among them. */
export function modelGroups(models: readonly AIGatewayModel[], { current, search }: { current?: string; search: string }): ModelGroup[] {
  const words = search.toLowerCase().split(/\s+/).filter(Boolean)
  const matching = models.filter((model) => {
    const text = `${model.name} ${model.canonicalId} ${model.providerName}`.toLowerCase()
    return model.features.includes('outputText') && words.every((word) => text.includes(word))
  })
  const rankOf = ({ tags, uri }: AIGatewayModel) =>
    uri === current ? 0 : tags.includes('default') ? 1 : tags.includes('recommended') ? 2 : tags.includes('legacy') ? 4 : 3
  return Array.from(
    Map.groupBy(matching, ({ params }) => params.providerConfigId),
    ([id, own]) => {
      const ranked = own.toSorted((one, other) => rankOf(one) - rankOf(other))
      const [{ params, providerName }] = ranked
      const shown = ranked.slice(0, MOST_SHOWN)
      return { id, name: providerName, type: params.provider, models: shown, hidden: ranked.length - shown.length }
    },
  )
}
