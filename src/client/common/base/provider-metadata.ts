import type { ProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { atom } from 'jotai'
import { logger } from './window-logger.ts'
import { rpcClient } from './rpc/client.ts'
import { atomWithoutSuspense } from './without-suspense.ts'

type ProviderMetadataLists = {
  providerMetadataMap: ReadonlyMap<string, ProviderMetadata>
  /** In the order in which people see them. */
  sortedProviderMetadata: readonly ProviderMetadata[]
}
const NONE: ProviderMetadataLists = { providerMetadataMap: new Map(), sortedProviderMetadata: [] }

/** The available kinds of model providers. Empty until the main process has answered. */
export const providerMetadataAtom = atomWithoutSuspense(
  atom(async () => {
    try {
      return providerListsOf(await rpcClient.providerConfig.metadata.list.call())
    } catch (error) {
      logger.error('Error fetching provider metadata', error)
      return NONE
    }
  }),
  NONE,
)

/** Sorts the recommended ones first, and "openai-compatible", which stands for any other service, last. */
export function providerListsOf(all: readonly ProviderMetadata[]): ProviderMetadataLists {
  const byType = new Map(all.map((metadata) => [metadata.type as string, metadata]))
  const rank = ({ tags, type }: ProviderMetadata) =>
    type === 'openai-compatible' ? -1 : (tags as readonly string[]).includes('recommended') ? 1 : 0
  return { providerMetadataMap: byType, sortedProviderMetadata: [...byType.values()].toSorted((a, b) => rank(b) - rank(a)) }
}
