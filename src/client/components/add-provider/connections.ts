import { useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../../rpc/client.ts'

/** The connections that the person added, kept current; undefined until the first answer. */
export const useProviderConfigs = () => useQuery(liveOptions(rpcClient.providerConfig.live.list)()).data

/** Every model that can be chosen now, and which connections did not tell theirs. */
export const useModelCatalog = () => useQuery(liveOptions(rpcClient.gateway.models.live.list)()).data
