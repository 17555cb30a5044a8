import { useAtomValue } from 'jotai'
import { useEffect } from 'react'
import { zoomAtom } from '../atoms/window-layout.ts'
import { rpcClient } from '../rpc/client.ts'

/** Tells the main process the interface's zoom, by which it places what it opens under the window's bar. */
export function useSyncZoom(): void {
  const zoom = useAtomValue(zoomAtom)
  useEffect(() => {
    // It hears of the next change, and places things by the last one until then.
    rpcClient.utils.syncZoom.call({ zoom }).catch(() => undefined)
  }, [zoom])
}
