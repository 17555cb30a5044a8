import { useQuery } from '@tanstack/react-query'
import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'

const NONE = { hasAccounts: false, website: '' }

/** Which parts of the app's own platform this build has. This never changes while the app runs. */
export const usePlatform = () => useToldPlatform().data ?? NONE

const useToldPlatform = () => useQuery(rpcClient.auth.platform.queryOptions({ staleTime: Infinity }))

/**
 * Which accounts the person can sign in to here: Claude if Claude Code runs, the others in builds with a platform, which says how to reach
 * them. Until that is known, all of them.
 */
export function useSignIns() {
  const isWithoutPlatform = useToldPlatform().data?.hasAccounts === false
  const claude = useQuery(liveOptions(rpcClient.claudeAccount.live.status)()).data
  const isWithoutClaude = claude?.kind === 'not-installed' && !claude.canInstall
  const canSignInTo = (provider: ConnectProvider) => !(provider === 'claude' ? isWithoutClaude : isWithoutPlatform)
  return {
    canSignInTo,
    /** Sorts the providers that work here first. */
    inOrder: <Provider extends ConnectProvider>(providers: readonly Provider[]) =>
      providers.toSorted((one, other) => Number(canSignInTo(other)) - Number(canSignInTo(one))),
  }
}
