import { useQuery } from '@tanstack/react-query'
import type { CatalogMark } from '../../../../../shared/apps/categories.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { useDebouncedValue } from '../use-debounced-value.ts'

/** Nobody is asked about words that are still being typed. */
const REST_MS = 600

/** The services that may be meant by words that fit none, for those who reach a model that can say. */
export function useMeantServices(words: string, fitNone: boolean): readonly CatalogMark[] {
  const rested = useDebouncedValue(words, REST_MS)
  const { data = [] } = useQuery({
    ...rpcClient.apps.searchCatalogByMeaning.queryOptions({ input: { typed: words } }),
    enabled: fitNone && words !== '' && rested === words,
    retry: false,
    staleTime: Infinity,
  })
  return fitNone ? data : []
}
