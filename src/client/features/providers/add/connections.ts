import { useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

/** The connections that the person added, kept up to date. Undefined until they are first known. */
export const useProviderConfigsQuery = () => useQuery(liveOptions(rpcClient.providerConfig.live.list)())
export const useProviderConfigs = () => useProviderConfigsQuery().data

/** Every model that can be chosen now, and the connections whose models couldn't be read. */
export const useModelCatalog = () => useQuery(liveOptions(rpcClient.gateway.models.live.list)()).data
