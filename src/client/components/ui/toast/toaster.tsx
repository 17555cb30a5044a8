import { useContext, type CSSProperties } from 'react'
import { createPortal } from 'react-dom'
import { Toaster as Layer } from 'sonner'
import { AppZoomContext } from '../../../hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../../hooks/use-portal-container.ts'

/**
 * Where a window's toasts show, newest lowest, in its bottom left corner. They lie outside the zoomed root, since the layer
 * measures them on screen, and each takes the zoom itself. F8 moves the keyboard to them. `id` names a further layer.
 */
export function Toaster({ id }: { id?: string }) {
  const zoom = useContext(AppZoomContext)
  const style = { '--width': `${356 * zoom}px`, zIndex: 70 } as CSSProperties
  return createPortal(
    <Layer
      expand
      gap={8 * zoom}
      hotkey={['F8']}
      id={id}
      mobileOffset={16 * zoom}
      offset={16 * zoom}
      position="bottom-left"
      style={style}
    />,
    usePortalContainer(),
  )
}
