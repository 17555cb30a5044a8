import { focusManager, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'

/**
 * Queries are asked again when their page comes back into view, which a click from one window of the app to the next never makes of it.
 * With a single window there is nothing to catch up with: other programs change nothing in the workspace.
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
