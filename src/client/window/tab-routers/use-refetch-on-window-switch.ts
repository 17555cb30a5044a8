import { focusManager, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'

/**
 * Refreshes queries when the person switches between the app's windows. The browser does that only when a page becomes visible again, which
 * such a switch doesn't cause. With a single window there is nothing to refresh, because other programs don't change the workspace.
 */
export function useRefetchOnWindowSwitch(): void {
  const { data: others } = useQuery(liveOptions(rpcClient.window.live.others)())
  const hasNeighbours = others !== undefined && others.length > 0
  useEffect(() => {
    if (!hasNeighbours) return undefined
    const refetch = () => focusManager.onFocus()
    addEventListener('focus', refetch)
    return () => removeEventListener('focus', refetch)
  }, [hasNeighbours])
}
