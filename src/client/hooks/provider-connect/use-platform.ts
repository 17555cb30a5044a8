import { useQuery } from '@tanstack/react-query'
import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { rpcClient } from '../../rpc/client.ts'

const NONE = { hasAccounts: false, website: '' }

/** What there is of the app's own platform in this build. It is the same for as long as the app runs. */
export const usePlatform = () => useToldPlatform().data ?? NONE

const useToldPlatform = () => useQuery(rpcClient.auth.platform.queryOptions({ staleTime: Infinity }))

/** Which accounts this build can sign in to: only the platform tells how to reach most of them. Until that is known, all. */
export function useSignIns() {
  const isWithoutPlatform = useToldPlatform().data?.hasAccounts === false
  const canSignInTo = (provider: ConnectProvider) => !isWithoutPlatform || provider === 'claude'
  return {
    canSignInTo,
    /** What works comes first. */
    inOrder: <Provider extends ConnectProvider>(providers: readonly Provider[]) =>
      providers.toSorted((one, other) => Number(canSignInTo(other)) - Number(canSignInTo(one))),
  }
}
