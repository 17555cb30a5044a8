import { useAtomValue } from 'jotai'
import { useEffect } from 'react'
import { zoomAtom } from './window-layout.ts'
import { rpcClient } from './rpc/client.ts'

/** Tells the main process the interface's zoom, so that it can place what it opens below the window's bar. */
export function useSyncZoom(): void {
  const zoom = useAtomValue(zoomAtom)
  useEffect(() => {
    // If this fails, the main process uses the last zoom until the next change.
    rpcClient.utils.syncZoom.call({ zoom }).catch(() => undefined)
  }, [zoom])
}
