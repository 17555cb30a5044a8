import { type CSSProperties, useContext, useEffect, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { toast, Toaster as Layer, useSonner } from 'sonner'
import { AppZoomContext } from '../../hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../hooks/use-portal-container.ts'
import { giveBackFocus } from './toast-card.tsx'
import { layerIsUp } from './toast-queue.ts'

export type ToastLayerProps = {
  /** The id of an additional layer. */
  id?: string
  corner?: 'bottom-left' | 'top-right'
}

/** The height of the window's bar, and a small gap. */
const BELOW_BAR_PX = 48
/** The width of the window's rail, and a small gap. Its buttons stay free. */
const BESIDE_RAIL_PX = 68
/** Above dialogs, which may have caused a toast, and below menus, whose rows the person is about to press. */
const ABOVE_DIALOGS = 55

/**
 * The toasts of a window, with the newest at the bottom. They are at the bottom left, beside the rail, or above a reply box that is there.
 * They are outside of the zoomed root, because the layer measures them on screen, so each applies the zoom itself. F8 moves the focus to the
 * toasts, and Escape closes the focused one.
 */
export function ToastLayer({ corner = 'bottom-left', id }: ToastLayerProps) {
  const zoom = useContext(AppZoomContext)
  const [edge, gap, width] = [16 * zoom, 8 * zoom, 356 * zoom]
  const left = BESIDE_RAIL_PX * zoom
  const footRoom = useFootRoom(left + width)
  const offset = { bottom: Math.max(edge, footRoom && footRoom + gap), left, right: edge, top: BELOW_BAR_PX * zoom }
  const style = { '--width': `${width}px`, zIndex: ABOVE_DIALOGS } as CSSProperties
  // The layer listens for toasts now, because its own effects have already run.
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

/** A box that ends closer than this to the bottom of the window is in the way of toasts. */
const FOOT = 80
/** A reply box, or what an archived chat has in its place. */
const AT_A_CHATS_FOOT = '[data-slot=composer], [data-slot=archived-foot]'

/**
 * The height at the bottom of a chat that toasts must not cover. It is 0 if nothing is within `width` from the left. A toast may refer to
 * exactly what is there, as in "It’s back in the reply box." Measured on screen while there are toasts.
 */
function useFootRoom(width: number): number {
  const hasToasts = useSonner().toasts.length > 0
  const [room, setRoom] = useState(0)
  useLayoutEffect(() => {
    if (!hasToasts) return undefined
    const watched = new Set<Element>()
    const observer = new ResizeObserver(measure)
    // Boxes of hidden tabs keep their size.
    const visibility = new IntersectionObserver(measure)
    function measure() {
      const columns = Array.from(document.querySelectorAll(AT_A_CHATS_FOOT), (box) => ({
        box,
        column: box.closest('[data-composer-column]') ?? box,
      }))
      // Each element is observed only once.
      for (const element of [document.documentElement, ...columns.map(({ column }) => column)]) {
        if (watched.has(element)) continue
        watched.add(element)
        observer.observe(element)
        visibility.observe(element)
      }
      const covered = columns.filter(
        // In a narrow window, the tabs beside a chat can reduce its width to 0.
        ({ box, column }) =>
          box.checkVisibility() && column.getBoundingClientRect().width >= 1 && isAtFoot(box.getBoundingClientRect(), width),
      )
      setRoom(Math.max(0, ...covered.map(({ column }) => innerHeight - column.getBoundingClientRect().top)))
    }
    measure()
    return () => {
      observer.disconnect()
      visibility.disconnect()
    }
  }, [hasToasts, width])
  return room
}

const isAtFoot = ({ bottom, height, left }: DOMRect, width: number) => height > 0 && left < width && bottom > innerHeight - FOOT
