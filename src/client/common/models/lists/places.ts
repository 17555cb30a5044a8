import { isForChats } from '@tesselwick/ai-gateway/lib/chat-models.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { Catalog } from '../../../../../main/providers/catalog.ts'
import type { FailedModelList } from '../../../../../main/providers/fetch-model.ts'
import type { ModelNotice } from '../notice/model-notice.ts'

/** A connection in the model picker, with the content of its list. */
export type PickerPlace = {
  id: string
  name: string
  /** The type of the connection. */
  provider: string
} & (
  | { kind: 'empty' | 'listed' | 'waiting' }
  | { kind: 'failed'; error: FailedModelList }
  /** The connection of the chat's model no longer exists or is turned off. */
  | { kind: 'missing'; notice: ModelNotice }
)

export const chatModels = (models: readonly AIGatewayModel[]) =>
  models.filter((model) => model.features.includes('outputText') && isForChats(model))

/** Returns the connections that offer models, the platform's own first and the others in the order in which routing prefers them. */
export function placesOf(
  { connections, errors, models, waiting }: Catalog,
  notice: ModelNotice | undefined,
  modelURI?: string | null,
): PickerPlace[] {
  const listed = new Set(chatModels(models).map(({ params }) => params.providerConfigId))
  const places = connections
    .filter(({ isOff }) => !isOff)
    .map(({ displayName, id, type }): PickerPlace => {
      const place = { id, name: displayName.trim(), provider: type }
      const error = errors.find(({ config }) => config.id === id)
      if (listed.has(id)) return { ...place, kind: 'listed' }
      return error ? { ...place, error, kind: 'failed' } : { ...place, kind: waiting.includes(id) ? 'waiting' : 'empty' }
    })
    .toSorted((one, other) => Number(other.provider === OUR_MODELS.providerType) - Number(one.provider === OUR_MODELS.providerType))
  const { connection } = notice ?? {}
  if (!notice || !connection || places.some(({ id }) => id === connection.providerConfigId)) return places
  const provider = readModelURI(modelURI ?? '')?.provider ?? ''
  return [...places, { id: connection.providerConfigId, kind: 'missing', name: connection.name, notice, provider }]
}

/** Returns `most` results of a search. Takes turns between the connections, so that the best ones of each are included. */
export function bestResults<Row extends { type: string }>(rows: readonly Row[], most: number): Row[] {
  let connection = -1
  let rank = 0
  const ranked = rows.map((row, place) => {
    if (row.type === 'header') {
      connection++
      rank = 0
    }
    return { connection, place, rank: rank++, row }
  })
  const best = ranked
    .filter(({ row }) => row.type !== 'header')
    .toSorted((one, other) => one.rank - other.rank)
    .slice(0, most)
  const kept = new Set(best.map(({ place }) => place))
  const withRows = new Set(best.map((each) => each.connection))
  return ranked.filter((each) => (each.row.type === 'header' ? withRows.has(each.connection) : kept.has(each.place))).map(({ row }) => row)
}
