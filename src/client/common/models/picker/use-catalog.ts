import { useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../../base/rpc/client.ts'

/** The models that can be chosen, and what is needed to tell the status of a chat's model. */
export function useCatalog() {
  const { data, isError, refetch } = useQuery(liveOptions(rpcClient.gateway.models.live.list)())
  return {
    catalog: data,
    /** Nothing was loaded, and nothing will be without another try. */
    hasFailed: isError && !data,
    /** Resolves once all connections have been asked again. */
    retry: async () => {
      if (isError) void refetch()
      await rpcClient.gateway.models.readAgain.call()
    },
  }
}
