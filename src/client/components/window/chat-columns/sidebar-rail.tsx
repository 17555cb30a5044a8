import { useAtom } from 'jotai'
import { useCallback, useLayoutEffect, useRef, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react'
import { useReducedMotion } from '../../../hooks/use-reduced-motion.ts'
import type { KeptAtom } from '../../../lib/kept-state.ts'
import { cn } from '../../../lib/cn.ts'
import { RAIL_FADE, RAIL_SLIDE } from '../../../lib/motion.ts'

export type RailBounds = { narrowest: number; widest: number }

type SidebarRailProps = {
  /** Where its width is kept. */
  widthAtom: KeptAtom<number>
  bounds: RailBounds
  isOpen: boolean
  /** Opens and shuts without a slide. */
  isAtOnce?: boolean
  /** Lies over what is beside it, which keeps its width. */
  isOver?: boolean
  /** Names the handle at its edge. */
  label: string
  /** It was dragged narrower than it can be. */
  onCollapse: () => void
  children: ReactNode
}

/** Pixels a press of an arrow key moves the edge by. */
const KEY_STEP_PX = 16

/** A side column that slides in and out, and whose edge the person drags. */
export function OstrelSidebarRail(props: SidebarRailProps) {
  const { bounds, children, isOpen, isOver = false, label, onCollapse, widthAtom } = props
  const [width, setWidth] = useAtom(widthAtom)
  const isAtOnce = useReducedMotion() || props.isAtOnce
  /** What the row keeps for the column, and the column itself, which slides at its full width. */
  const room = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const placed = useRef({ isOpen, width })
  const drag = useRef<{ startX: number; startWidth: number; zoom: number }>(undefined)
  const isCollapsing = useRef(false)

  const place = useCallback(
    (next: { isOpen: boolean; width: number }, isSliding: boolean) => {
      placed.current = next
      if (!room.current || !panel.current) return
      Object.assign(room.current.style, {
        transition: isSliding ? `width ${RAIL_SLIDE}` : 'none',
        width: `${next.isOpen && !isOver ? next.width : 0}px`,
      })
      Object.assign(panel.current.style, {
        transition: isSliding ? `translate ${RAIL_SLIDE}, opacity ${RAIL_FADE}` : 'none',
        width: `${next.width}px`,
        translate: next.isOpen ? '' : '-100%',
        opacity: next.isOpen ? '' : '0',
      })
    },
    [isOver],
  )
  useLayoutEffect(() => {
    if (isOpen) isCollapsing.current = false
    if (drag.current || isCollapsing.current) return
    // A width that another window set, or that the window's own width asks for, is simply there.
    place({ isOpen, width }, !isAtOnce && placed.current.isOpen !== isOpen)
  }, [isAtOnce, isOpen, place, width])

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    // Layout pixels are smaller than the pointer's while the window is zoomed in.
    const zoom = Number(getComputedStyle(event.currentTarget).getPropertyValue('--app-zoom')) || 1
    drag.current = { startX: event.clientX, startWidth: placed.current.width, zoom }
  }
  const move = (event: PointerEvent<HTMLElement>) => {
    if (!drag.current) return
    const { startWidth, startX, zoom } = drag.current
    const asked = startWidth + (event.clientX - startX) / zoom
    if (asked >= bounds.narrowest) return place({ isOpen: true, width: Math.min(bounds.widest, asked) }, false)
    event.currentTarget.releasePointerCapture(event.pointerId)
    drag.current = undefined
    isCollapsing.current = true
    place({ isOpen: false, width: placed.current.width }, !isAtOnce)
    onCollapse()
  }
  const end = () => {
    if (!drag.current) return
    drag.current = undefined
    setWidth(Math.round(placed.current.width))
  }
  const step = ({ key }: KeyboardEvent) => {
    const by = { ArrowLeft: -KEY_STEP_PX, ArrowRight: KEY_STEP_PX }[key]
    if (by !== undefined) setWidth(Math.min(bounds.widest, Math.max(bounds.narrowest, width + by)))
  }

  return (
    <div
      // While it lies over the row it is clipped at its left alone, where it comes from.
      className={cn('relative h-full flex-none', isOver ? 'z-30 [clip-path:inset(0_-100vw_0_0)]' : 'overflow-x-clip')}
      ref={room}
    >
      <div className={cn('absolute inset-y-0 left-0', isOver && isOpen && 'shadow-float-lg')} inert={!isOpen} ref={panel}>
        {children}
        <div
          aria-label={label}
          aria-orientation="vertical"
          aria-valuemax={bounds.widest}
          aria-valuemin={bounds.narrowest}
          aria-valuenow={width}
          className="absolute inset-y-0 right-0 z-10 w-1.5 cursor-col-resize touch-none transition-colors hover:bg-accent focus-visible:bg-accent active:bg-accent"
          onKeyDown={step}
          onPointerCancel={end}
          onPointerDown={begin}
          onPointerMove={move}
          onPointerUp={end}
          role="separator"
          tabIndex={0}
        />
      </div>
    </div>
  )
}
