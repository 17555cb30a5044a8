import { useAtom } from 'jotai'
import { animate, motion, useMotionValue, type AnimationPlaybackControls } from 'motion/react'
import { useLayoutEffect, useRef, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react'
import { useReducedMotion } from '../../../hooks/use-reduced-motion.ts'
import type { KeptAtom } from '../../../lib/kept-state.ts'
import { cn } from '../../../lib/cn.ts'
import { RAIL_FADE_TRANSITION, RAIL_SLIDE_TRANSITION } from '../../../lib/motion.ts'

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
  const [first] = useState({ isOpen, width })
  const layoutWidth = useMotionValue(first.isOpen && !isOver ? first.width : 0)
  const panelWidth = useMotionValue(first.width)
  const panelOffset = useMotionValue(first.isOpen ? 0 : -first.width)
  const opacity = useMotionValue(first.isOpen ? 1 : 0)
  const running = useRef<AnimationPlaybackControls[]>([])
  const drag = useRef<{ startX: number; startWidth: number; zoom: number }>(undefined)
  const isCollapsing = useRef(false)
  const shown = useRef({ isOpen, isOver })

  useLayoutEffect(() => {
    const before = shown.current
    shown.current = { isOpen, isOver }
    if (isOpen) isCollapsing.current = false
    if (drag.current || isCollapsing.current) return undefined
    const room = isOpen && !isOver ? width : 0
    // A width that another window set, or that the window's own width asks for, is simply there.
    if (isAtOnce || before.isOpen === isOpen) {
      layoutWidth.set(room)
      panelWidth.set(width)
      panelOffset.set(isOpen ? 0 : -width)
      opacity.set(isOpen ? 1 : 0)
      return undefined
    }
    if (isOpen && layoutWidth.get() === 0) panelWidth.set(width)
    running.current = [
      animate(layoutWidth, room, RAIL_SLIDE_TRANSITION),
      animate(panelOffset, isOpen ? 0 : -panelWidth.get(), RAIL_SLIDE_TRANSITION),
      animate(opacity, isOpen ? 1 : 0, RAIL_FADE_TRANSITION),
      ...(isOpen ? [animate(panelWidth, width, RAIL_SLIDE_TRANSITION)] : []),
    ]
    return () => {
      for (const animation of running.current) animation.stop()
      running.current = []
    }
  }, [isAtOnce, isOpen, isOver, layoutWidth, opacity, panelOffset, panelWidth, width])

  const show = (next: number) => {
    panelWidth.set(next)
    if (!isOver) layoutWidth.set(next)
  }
  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    // Layout pixels are smaller than the pointer's while the window is zoomed in.
    const zoom = Number(getComputedStyle(event.currentTarget).getPropertyValue('--app-zoom')) || 1
    drag.current = { startX: event.clientX, startWidth: panelWidth.get(), zoom }
  }
  const move = (event: PointerEvent<HTMLElement>) => {
    if (!drag.current) return
    const { startWidth, startX, zoom } = drag.current
    const asked = startWidth + (event.clientX - startX) / zoom
    if (asked >= bounds.narrowest) return show(Math.min(bounds.widest, asked))
    event.currentTarget.releasePointerCapture(event.pointerId)
    drag.current = undefined
    isCollapsing.current = true
    running.current = [
      animate(layoutWidth, 0, RAIL_SLIDE_TRANSITION),
      animate(panelOffset, -panelWidth.get(), RAIL_SLIDE_TRANSITION),
      animate(opacity, 0, RAIL_FADE_TRANSITION),
    ]
    onCollapse()
  }
  const end = () => {
    if (!drag.current) return
    drag.current = undefined
    setWidth(Math.round(panelWidth.get()))
  }
  const step = ({ key }: KeyboardEvent) => {
    const by = { ArrowLeft: -KEY_STEP_PX, ArrowRight: KEY_STEP_PX }[key]
    if (by !== undefined) setWidth(Math.min(bounds.widest, Math.max(bounds.narrowest, width + by)))
  }

  return (
    <motion.div
      // While it lies over the row it is clipped at its left alone, where it comes from.
      className={cn('relative h-full flex-none', isOver ? 'z-30 [clip-path:inset(0_-100vw_0_0)]' : 'overflow-x-clip')}
      style={{ width: layoutWidth }}
    >
      <motion.div
        className={cn('absolute inset-y-0 left-0', isOver && isOpen && 'shadow-float-lg')}
        inert={!isOpen}
        style={{ width: panelWidth, x: panelOffset, opacity }}
      >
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
      </motion.div>
    </motion.div>
  )
}
