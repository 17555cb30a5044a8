import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { modelDisplayName } from '../../../lib/model-notice/model-display-name.ts'
import type { ModelUsage } from './models-answering.ts'

/** A line of a model's card. `tabular`: its figures stand under those of other lines. */
export type ModelInfoRow = { label: string; value: string; tabular?: boolean }

/** One side of a switch, as it was written down when it was made. */
export type RecordedSide = DataParts['modelChange']['from']

type Named = { id: string; name?: string }
const nameOf = ({ id, name }: Named) => modelDisplayName(id, name)

/** What is told of a model that answered: its name, who was asked instead, its provider and, where the name doesn't say it, its id. */
export function getModelInfoRows({ kind, modelId, requested, served }: ModelUsage): ModelInfoRow[] {
  const asked: Named = { id: modelId, name: requested?.name }
  const others = served.map(({ model, providerId }): Named => ({ id: providerId, name: model?.name }))
  const answered = others.length ? others : [asked]
  const isRouted = kind === 'routed' && requested !== undefined
  return [
    ...labelled(isRouted ? `${nameOf(asked)} chose:` : 'Model:', answered.map(nameOf)),
    ...(kind === 'substituted' && requested ? [{ label: 'You asked for:', value: nameOf(asked) }] : []),
    ...labelled('Provider:', [requested?.providerName?.trim()]),
    ...(others.length || requested ? idRows(answered) : []),
  ]
}

export const recordedModelRows = ({ modelId, name, providerName }: RecordedSide): ModelInfoRow[] => [
  { label: 'Model:', value: recordedModelName({ modelId, name }) },
  ...labelled('Provider:', [providerName?.trim()]),
  ...idRows([{ id: modelId, name }]),
]

export const recordedModelName = ({ modelId, name }: Pick<RecordedSide, 'modelId' | 'name'>): string => nameOf({ id: modelId, name })

const idRows = (models: readonly Named[]) =>
  labelled(
    'Model ID:',
    models.map((model) => (model.id === nameOf(model) ? undefined : model.id)),
  )

/** The first of some lines says what all of them are. */
const labelled = (label: string, values: readonly (string | undefined)[]): ModelInfoRow[] =>
  values.flatMap((value) => value || []).map((value, index) => ({ label: index ? '' : label, value }))
