import { useQuery } from '@tanstack/react-query'
import { useSyncExternalStore } from 'react'
import { isLinux } from '../../../shared/os-conventions.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { useBrowserFrame } from './browser-frame.ts'

/** The window's outline, on the one system whose windows may go without. Within the browser's own frame it would be a second one. */
export function WindowBorder() {
  const frame = useBrowserFrame()
  return isLinux() && frame === 0 && <WindowBorderOutline />
}

/** The line around a window on an X11 session, where nothing else parts it from what lies behind. */
function WindowBorderOutline({ forceShow = false }: { forceShow?: boolean }) {
  const { data: state } = useQuery(liveOptions(rpcClient.utils.live.windowState)())
  const { data: protocol } = useQuery(rpcClient.utils.displayProtocol.queryOptions({ staleTime: Infinity }))
  const pixelRatio = useSyncExternalStore(subscribeToPixelRatio, readPixelRatio)
  if (!state || state.fullScreen || state.maximized) return null
  if (!forceShow && protocol !== 'x11') return null
  // At a fractional scale the last pixel row is cut off.
  const inset = Number.isInteger(pixelRatio) ? 0 : 1
  return (
    <div
      data-testid="window-border"
      className="pointer-events-none fixed top-0 left-0 z-100 border border-window-border"
      style={{ right: inset, bottom: inset }}
    />
  )
}

const readPixelRatio = () => window.devicePixelRatio

function subscribeToPixelRatio(onChange: () => void): () => void {
  let query: MediaQueryList
  // A query knows one ratio only, so each change asks anew.
  const changed = () => {
    query.removeEventListener('change', changed)
    listen()
    onChange()
  }
  const listen = () => {
    query = matchMedia(`(resolution: ${readPixelRatio()}dppx)`)
    query.addEventListener('change', changed)
  }
  listen()
  return () => query.removeEventListener('change', changed)
}
