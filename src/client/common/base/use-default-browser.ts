import { skipToken, useQuery } from '@tanstack/react-query'
import { rpcClient } from './rpc/client.ts'

/** The name and icon of the computer's default browser. The window asks for them only once. Both are null if the system can't say. */
export const useDefaultBrowser = (isWanted = true) =>
  useQuery(
    rpcClient.utils.browserOpenTarget.queryOptions({
      ...(!isWanted && { input: skipToken }),
      refetchOnMount: false,
      refetchOnReconnect: false,
      refetchOnWindowFocus: false,
      staleTime: Infinity,
    }),
  )
