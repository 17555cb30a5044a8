import { useQuery } from '@tanstack/react-query'
import type { ConnectProvider } from '@tesselwick/ai-gateway/lib/accounts.ts'
import { useCallback } from 'react'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'

const NONE = { hasAccounts: false, website: '' }

/** Which parts of the app's own platform this build has. This never changes while the app runs. */
export const usePlatform = () => useQuery(rpcClient.auth.platform.queryOptions({ staleTime: Infinity })).data ?? NONE

/**
 * Says whether the person can sign in to an account here: to Claude if Claude Code runs, to the others in builds with a platform, which says
 * how to reach them. Nothing else is offered, and nothing until that is known.
 */
export function useCanSignInTo(): (provider: ConnectProvider) => boolean {
  const { hasAccounts } = usePlatform()
  const claude = useQuery(liveOptions(rpcClient.claudeAccount.live.status)()).data
  const hasClaude = claude !== undefined && (claude.kind !== 'not-installed' || claude.canInstall)
  return useCallback((provider) => (provider === 'claude' ? hasClaude : hasAccounts), [hasAccounts, hasClaude])
}
