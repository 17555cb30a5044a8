import { useQuery } from '@tanstack/react-query'
import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'

const NONE = { hasAccounts: false, website: '' }

/** What there is of the app's own platform in this build. It is the same for as long as the app runs. */
export const usePlatform = () => useToldPlatform().data ?? NONE

const useToldPlatform = () => useQuery(rpcClient.auth.platform.queryOptions({ staleTime: Infinity }))

/**
 * Which accounts can be signed in to here: Claude where Claude Code runs, the others in builds with a platform, which tells how to reach
 * them. Until that is known, all.
 */
export function useSignIns() {
  const isWithoutPlatform = useToldPlatform().data?.hasAccounts === false
  const claude = useQuery(liveOptions(rpcClient.claudeAccount.live.status)()).data
  const isWithoutClaude = claude?.kind === 'not-installed' && !claude.canInstall
  const canSignInTo = (provider: ConnectProvider) => !(provider === 'claude' ? isWithoutClaude : isWithoutPlatform)
  return {
    canSignInTo,
    /** What works comes first. */
    inOrder: <Provider extends ConnectProvider>(providers: readonly Provider[]) =>
      providers.toSorted((one, other) => Number(canSignInTo(other)) - Number(canSignInTo(one))),
  }
}
