import { useQuery } from '@tanstack/react-query'
import { rpcClient } from '../../rpc/client.ts'

const NONE = { hasAccounts: false, website: '' }

/** What there is of the app's own platform in this build. It is the same for as long as the app runs. */
export const usePlatform = () => useQuery(rpcClient.auth.platform.queryOptions({ staleTime: Infinity })).data ?? NONE
