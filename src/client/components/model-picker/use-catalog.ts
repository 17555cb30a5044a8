import { useQuery } from '@tanstack/react-query'
import { liveOptions, rpcClient } from '../../rpc/client.ts'

/** The models that can be chosen, with all that tells how a chat's own model stands. */
export function useCatalog() {
  const { data, isError, refetch } = useQuery(liveOptions(rpcClient.gateway.models.live.list)())
  return {
    catalog: data,
    /** Nothing of it came, and nothing will without another try. */
    hasFailed: isError && !data,
    /** Settles once every connection was asked again. */
    retry: async () => {
      if (isError) void refetch()
      await rpcClient.gateway.models.readAgain.call()
    },
  }
}
