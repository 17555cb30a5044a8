import { useQuery } from '@tanstack/react-query'
import { useSyncExternalStore } from 'react'
import { isLinux } from '../../../shared/os-conventions.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { useBrowserFrame } from '../../kit/hooks/browser-frame.ts'

/** Draws the window's outline on Linux, the only system where a window may lack one. If the browser draws a frame, no outline is needed. */
export function WindowBorder() {
  const frame = useBrowserFrame()
  return isLinux() && frame === 0 && <WindowBorderOutline />
}

/** The line around a window on X11, where nothing else separates it from what is behind. */
function WindowBorderOutline({ forceShow = false }: { forceShow?: boolean }) {
  const { data: state } = useQuery(liveOptions(rpcClient.utils.live.windowState)())
  const { data: protocol } = useQuery(rpcClient.utils.displayProtocol.queryOptions({ staleTime: Infinity }))
  const pixelRatio = useSyncExternalStore(subscribeToPixelRatio, readPixelRatio)
  if (!state || state.fullScreen || state.maximized) return null
  if (!forceShow && protocol !== 'x11') return null
  // At a fractional scale, the last row of pixels is cut off.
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
  // A media query matches only one ratio, so create a new one after each change.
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
