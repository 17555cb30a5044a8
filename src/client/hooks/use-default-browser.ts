import { skipToken, useQuery } from '@tanstack/react-query'
import { rpcClient } from '../rpc/client.ts'

/** The computer's own browser, by name and icon, asked for once in a window. Both are null where the system can't say. */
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
