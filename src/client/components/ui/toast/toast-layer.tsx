import { useContext, useEffect, type CSSProperties } from 'react'
import { createPortal } from 'react-dom'
import { toast, Toaster as Layer } from 'sonner'
import { AppZoomContext } from '../../../hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../../hooks/use-portal-container.ts'
import { useFootRoom } from './foot-room.ts'
import { giveBackFocus } from './toast-card.tsx'
import { layerIsUp } from './toast-queue.ts'

export type ToastLayerProps = {
  /** Names a further layer. */
  id?: string
  corner?: 'bottom-left' | 'top-right'
}

/** The window's bar, and a little more. */
const BELOW_BAR_PX = 48

/**
 * Where a window's toasts show, newest lowest, in its bottom left corner or above a reply box that stands there. They lie
 * outside the zoomed root, since the layer measures them on screen, and each takes the zoom itself. F8 moves the keyboard to
 * them, Escape dismisses the one that it is in.
 */
export function ToastLayer({ corner = 'bottom-left', id }: ToastLayerProps) {
  const zoom = useContext(AppZoomContext)
  const [edge, gap, width] = [16 * zoom, 8 * zoom, 356 * zoom]
  const footRoom = useFootRoom(edge + width)
  const offset = { bottom: Math.max(edge, footRoom && footRoom + gap), left: edge, right: edge, top: BELOW_BAR_PX * zoom }
  const style = { '--width': `${width}px`, zIndex: 70 } as CSSProperties
  // Its own layer listens by then.
  useEffect(() => layerIsUp(toast), [])
  return createPortal(
    <Layer
      expand
      gap={gap}
      hotkey={['F8']}
      id={id}
      mobileOffset={offset}
      offset={offset}
      position={corner}
      ref={dismissByEscape}
      style={style}
    />,
    usePortalContainer(),
  )
}

function dismissByEscape(layer: HTMLElement | null) {
  layer?.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || !(event.target instanceof Element)) return
    event.stopPropagation()
    const toast = event.target.closest('[data-sonner-toast]')
    giveBackFocus(event.target)
    toast?.querySelector<HTMLElement>('[data-dismiss]')?.click()
  })
}
