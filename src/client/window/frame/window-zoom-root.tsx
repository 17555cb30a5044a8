/*
 * Keeps the window, the zoom commands and the wheel on one zoom number, held in `zoomAtom`.
 * Commands from the RPC stream and wheel gestures both go through `appZoomAfter`, which works out
 * the next zoom from the current one. A change of the atom renders the root again, which hands the
 * new number to the toasts through `AppZoomContext`. `ZoomToast` then shows it as a percentage for
 * a moment.
 */
import { isSentByAgent } from '@tesselwick/desktop/page/guest-news.ts'
import { useAtomValue, useSetAtom } from 'jotai'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { appZoomAfter, type ZoomCommand } from '../../../shared/zoom.ts'
import { zoomAtom } from '../../common/base/window-layout.ts'
import { AppZoomContext, useAppZoomStyle } from '../../kit/hooks/use-app-zoom-style.ts'
import { useSyncZoom } from '../../common/base/use-sync-zoom.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { followStream } from '../../common/base/rpc/follow-stream.ts'
import { Toaster } from '../../kit/ui/toast/index.ts'
import { ZoomRoot } from '../../common/base/zoom-root.tsx'

/** Applies the app's zoom to a window. Also holds the toasts, which aren't zoomed with the rest. */
export function WindowZoomRoot({ children }: { children?: ReactNode }) {
  const zoom = useAtomValue(zoomAtom)
  useSyncZoom()
  useZoomCommands()
  useZoomByWheel()
  return (
    <>
      <ZoomRoot>{children}</ZoomRoot>
      <AppZoomContext value={zoom}>
        <ZoomToast zoom={zoom} />
        <Toaster />
      </AppZoomContext>
    </>
  )
}

function useZoomCommands() {
  const setZoom = useSetAtom(zoomAtom)
  useEffect(() => {
    // Aborting this on unmount is what ends the subscription, because the promise from
    // `followStream` is dropped.
    const gone = new AbortController()
    void followStream<{ type: ZoomCommand }>({
      subscribe: (signal) => rpcClient.appCommands.events.command.call(undefined, { signal }),
      // The updater form reads the zoom when a command arrives, so quick commands build on each
      // other and the effect doesn't have to resubscribe at each change of zoom.
      take: (command) => setZoom((zoom) => appZoomAfter(command.type, zoom)),
      signal: gone.signal,
    })
    return () => gone.abort()
  }, [setZoom])
}

/** Over the window itself, Ctrl and the wheel do what the zoom commands do. */
function useZoomByWheel() {
  const setZoom = useSetAtom(zoomAtom)
  useEffect(() => {
    const watched = import('@tesselwick/desktop/page/watch-zoom.ts').then(({ watchZoom }) =>
      watchZoom((direction) => setZoom((zoom) => appZoomAfter(direction === 'in' ? 'zoomIn' : 'zoomOut', zoom)), isSentByAgent),
    )
    // The watcher's module may still be loading at unmount. Chaining on the promise ends the watch
    // in that case too.
    return () => void watched.then((end) => end())
  }, [setZoom])
}

const TOAST_MS = 1200

function ZoomToast({ zoom }: { zoom: number }) {
  const [isShown, setShown] = useState(false)
  // Starts at the first zoom, so that opening a window shows no toast.
  const last = useRef(zoom)
  const style = useAppZoomStyle()
  useEffect(() => {
    if (last.current === zoom) return undefined
    last.current = zoom
    setShown(true)
    // Another change within 1200 ms clears this timer first, so the toast stays up until 1200 ms
    // after the last change.
    const timer = setTimeout(() => setShown(false), TOAST_MS)
    return () => clearTimeout(timer)
  }, [zoom])
  return (
    <div className="pointer-events-none fixed inset-x-0 top-12 z-70 flex justify-center" role="status">
      {isShown && (
        <span className="rounded-xl bg-popover px-3 py-1.5 text-sm text-popover-foreground tabular-nums shadow-float-md" style={style}>
          {Math.round(zoom * 100)}%
        </span>
      )}
    </div>
  )
}
