import { type CSSProperties, useContext, useEffect, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { toast, Toaster as Layer, useSonner } from 'sonner'
import { AppZoomContext } from '../../../hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../../hooks/use-portal-container.ts'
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

/** What has its lower edge nearer to the window's than this stands where toasts do. */
const FOOT = 80
/** A reply box, and what an archived chat has in its place. */
const AT_A_CHATS_FOOT = '[data-slot=composer], [data-slot=archived-foot]'

/**
 * The height of what a person uses at a chat's foot, where toasts up to `width` from the left would cover it. A toast
 * may speak of just that: "It’s back in the reply box." Measured on screen, while there are toasts.
 */
function useFootRoom(width: number): number {
  const hasToasts = useSonner().toasts.length > 0
  const [room, setRoom] = useState(0)
  useLayoutEffect(() => {
    if (!hasToasts) return undefined
    const watched = new Set<Element>()
    const observer = new ResizeObserver(measure)
    function measure() {
      const columns = Array.from(document.querySelectorAll(AT_A_CHATS_FOOT), (box) => ({
        box,
        column: box.closest('[data-composer-column]') ?? box,
      }))
      // Watched once each: a box that goes or another tab's that comes up tells of itself by its size.
      for (const element of [document.documentElement, ...columns.map(({ column }) => column)]) {
        if (watched.has(element)) continue
        watched.add(element)
        observer.observe(element)
      }
      const covered = columns.filter(
        // In a narrow window, tabs beside a chat leave it no width.
        ({ box, column }) => column.getBoundingClientRect().width >= 1 && isAtFoot(box.getBoundingClientRect(), width),
      )
      setRoom(Math.max(0, ...covered.map(({ column }) => innerHeight - column.getBoundingClientRect().top)))
    }
    measure()
    return () => observer.disconnect()
  }, [hasToasts, width])
  return room
}

const isAtFoot = ({ bottom, height, left }: DOMRect, width: number) => height > 0 && left < width && bottom > innerHeight - FOOT
