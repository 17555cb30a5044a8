import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { modelDisplayName } from '../../../../common/models/notice/model-display-name.ts'
import type { ModelUsage } from './models-answering.ts'

/** A line of a model's card. `tabular` aligns its figures with those of other lines. */
export type ModelInfoRow = { label: string; value: string; tabular?: boolean }

/** One of the two models of a switch, as recorded when it was made. */
export type RecordedSide = DataParts['modelChange']['from']

type Named = { id: string; name?: string }
const nameOf = ({ id, name }: Named) => modelDisplayName(id, name)

/** The details of a model that answered: its name, which model was requested, its provider and, if the name doesn't show it, its id. */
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

/** Only the first of several lines gets the label. */
const labelled = (label: string, values: readonly (string | undefined)[]): ModelInfoRow[] =>
  values.flatMap((value) => value || []).map((value, index) => ({ label: index ? '' : label, value }))
