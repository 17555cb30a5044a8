import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isAuto, OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { boundedFuzzy, fuzzyPlaces, joinFuzzyFields } from '../../../kit/find/bounded-fuzzy.ts'

// Turns the models of a person's connections into lists of rows, so that the components only have to render them.

type ModelConnection = {
  id: string
  name: string
  /** The type of the connection. */
  provider: string
  isOurs: boolean
}

type ModelRow = {
  type: 'model'
  model: AIGatewayModel
  /** A second line. */
  sub?: string
  /** The matched ranges in the name. */
  nameRanges?: readonly number[] | null
}
export type ModelListRow =
  | { type: 'auto'; model: AIGatewayModel }
  /** `provider` is set if the heading is a connection's name. */
  | { type: 'header'; label: string; provider?: string }
  | ModelRow
  | { type: 'show-all' }
  | { type: 'show-fewer' }

const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
const nameOf = ({ name }: AIGatewayModel) => name.trim()
export const sortByName = (models: readonly AIGatewayModel[]) =>
  models.toSorted((one, other) => collator.compare(nameOf(one), nameOf(other)))
const byMaker = (models: readonly AIGatewayModel[]) => models.toSorted((one, other) => collator.compare(one.author, other.author))
const leadingDefault = (models: readonly AIGatewayModel[]) =>
  models.toSorted((one, other) => Number(other.tags.includes('default')) - Number(one.tags.includes('default')))

/** Returns the connections of these models, the platform's own first and the others in their original order. */
export function connectionsOf(models: readonly AIGatewayModel[]): ModelConnection[] {
  const connections = new Map<string, ModelConnection>()
  for (const { params, providerName } of models) {
    if (connections.has(params.providerConfigId)) continue
    const isOurs = params.provider === OUR_MODELS.providerType
    connections.set(params.providerConfigId, {
      id: params.providerConfigId,
      isOurs,
      name: providerName.trim(),
      provider: params.provider,
    })
  }
  return Array.from(connections.values()).toSorted((one, other) => Number(other.isOurs) - Number(one.isOurs))
}

/** Groups a connection's models. With `folds`, the list first shows only the recommended ones. */
function groupsOf(models: readonly AIGatewayModel[], connectionId: string) {
  const own = models.filter(({ params }) => params.providerConfigId === connectionId)
  const rest = sortByName(own.filter((model) => !isAuto(model)))
  const isOlder = ({ replacedBy, tags }: AIGatewayModel) => replacedBy !== undefined || tags.includes('legacy')
  const latest = rest.filter((model) => !isOlder(model))
  const recommended = latest.filter(({ tags }) => tags.includes('recommended'))
  const isOursAlone = rest.every(({ author }) => author === OUR_MODELS.author)
  return {
    auto: own.find(isAuto),
    folds: !isOursAlone && recommended.length > 0 && recommended.length < rest.length,
    latest,
    older: rest.filter(isOlder),
    recommended,
  }
}

/** Returns a connection's list. Expanding it only adds rows below the existing ones, so that nothing on the screen moves. */
export function rowsForConnection({
  connectionId,
  models,
  showAll,
}: {
  connectionId: string
  models: readonly AIGatewayModel[]
  showAll: boolean
}): ModelListRow[] {
  const { auto, folds, latest, older, recommended } = groupsOf(models, connectionId)
  const own = models.filter(({ params }) => params.providerConfigId === connectionId)
  const rows = (some: readonly AIGatewayModel[]) => some.map((model) => modelRow(model, own))
  const section = (label: string, some: readonly AIGatewayModel[]): ModelListRow[] =>
    some.length ? [{ type: 'header', label }, ...rows(some)] : []
  const first: ModelListRow[] = auto ? [{ type: 'auto', model: auto }] : []
  if (!folds) {
    return [
      ...first,
      ...(older.length ? section('Latest', leadingDefault(latest)) : rows(leadingDefault(latest))),
      ...section('Older versions', older),
    ]
  }
  const shown = [...first, ...section('Recommended', leadingDefault(byMaker(recommended)))]
  if (!showAll) return [...shown, { type: 'show-all' }]
  const others = byMaker(latest.filter((model) => !recommended.includes(model)))
  return [...shown, ...section('Other models', others), ...section('Older versions', older), { type: 'show-fewer' }]
}

/** `own` are the models of the same connection. */
function modelRow(model: AIGatewayModel, own: readonly AIGatewayModel[]): ModelRow {
  const successor = model.replacedBy && own.find(({ canonicalId }) => canonicalId === model.replacedBy)
  const sub = successor ? `Replaced by ${nameOf(successor)}` : model.family
  return { type: 'model', model, ...(sub && { sub }) }
}

const matcher = boundedFuzzy({ intraMode: 1 })

/**
 * Returns the models that a search finds in all connections, best first under each connection's name. With `withConnection`, that name is
 * searched as well.
 */
export function searchConnections({
  models,
  query,
  withConnection,
}: {
  models: readonly AIGatewayModel[]
  query: string
  withConnection: boolean
}): ModelListRow[] {
  return connectionsOf(models).flatMap(({ id, name, provider }): ModelListRow[] => {
    const own = sortByName(models.filter(({ params }) => params.providerConfigId === id))
    const fields = own.map((model) => joinFuzzyFields(withConnection ? [name, nameOf(model)] : [nameOf(model)]))
    const texts = fields.map(({ haystack }) => haystack)
    const found = fuzzyPlaces(matcher, texts, query)
    if (!found.length) return []
    const rows = found.map(({ place, ranges }): ModelListRow => {
      const model = own[place]
      if (isAuto(model)) return { type: 'auto', model }
      return { ...modelRow(model, own), nameRanges: fields[place].splitRanges(ranges).at(-1) ?? null }
    })
    return [{ type: 'header', label: name, provider }, ...rows]
  })
}
