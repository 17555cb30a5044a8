import { onceEach } from '@tesselwick/shared/once-each.ts'
import { useMemo } from 'react'
import { modelDisplayName } from '../../../common/models/notice/model-display-name.ts'
import { useModelCatalog } from '../../providers/add/connections.ts'
import type { ModelName } from '../timeline/turn-row.ts'

/** Strips the maker and the date from a model's id and unifies how the version is written, since logs keep each provider's own spelling. */
const shortModel = (id: string): string =>
  id
    .slice(id.lastIndexOf('/') + 1)
    .toLowerCase()
    .replace(/[-@](?:\d{8}|\d{4}-\d{2}-\d{2}|latest)$/, '')
    .replaceAll('.', '-')

/** Returns a function that names models as the model picker does. A model that is in no catalog any more is named after its id. */
export function useModelName(): ModelName {
  const models = useModelCatalog()?.models
  return useMemo(() => {
    const names = new Map(
      (models ?? []).flatMap(({ canonicalId, name }) => [
        [canonicalId as string, name],
        [shortModel(canonicalId), name],
      ]),
    )
    // Cached, since a search asks for the same few names across a hundred thousand requests.
    const nameOf = onceEach((id) => modelDisplayName(id, names.get(id) ?? names.get(shortModel(id))))
    return (id) => (id === null ? '' : nameOf(id))
  }, [models])
}
