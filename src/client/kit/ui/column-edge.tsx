import type { ComponentProps, KeyboardEvent, PointerEvent, RefObject } from 'react'
import { cn } from '../tools/cn.ts'

/** The allowed widths of a column, in layout pixels. */
export type ColumnBounds = { narrowest: number; widest: number }
/** The start of a drag. While there is one, nothing else changes the column's width. */
export type EdgeDrag = { startX: number; startWidth: number; zoom: number }

type ColumnEdgeProps = ComponentProps<'div'> & {
  /** The side of the column that has this edge. */
  side: 'left' | 'right'
  dragRef: RefObject<EdgeDrag | undefined>
  /** Returns the column's current width, which may still be changing to the saved one. */
  measure: () => ColumnBounds & { width: number }
  draw: (width: number) => void
  /** Saves the last drawn width. */
  keep: () => void
  /** Called when the edge is dragged beyond the narrowest width. Without it, the column stops there. */
  onCollapse?: () => void
}

/** How many pixels an arrow key moves the edge. */
const KEYBOARD_STEP = 16

/** The edge of a column, which can be dragged or moved with the arrow keys. */
export function ColumnEdge({ className, draw, dragRef, keep, measure, onCollapse, side, ...props }: ColumnEdgeProps) {
  const outwards = side === 'right' ? 1 : -1
  const drawWithin = ({ narrowest, widest }: ColumnBounds, width: number) => draw(Math.min(widest, Math.max(narrowest, width)))

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    // When the window is zoomed in, a layout pixel covers several of the pointer's pixels.
    const zoom = Number(getComputedStyle(event.currentTarget).getPropertyValue('--app-zoom')) || 1
    dragRef.current = { startX: event.clientX, startWidth: measure().width, zoom }
  }
  const move = (event: PointerEvent<HTMLElement>) => {
    if (!dragRef.current) return
    const { startWidth, startX, zoom } = dragRef.current
    const bounds = measure()
    const asked = startWidth + (outwards * (event.clientX - startX)) / zoom
    if (!onCollapse || asked >= bounds.narrowest) return drawWithin(bounds, asked)
    event.currentTarget.releasePointerCapture(event.pointerId)
    dragRef.current = undefined
    onCollapse()
  }
  const end = () => {
    if (!dragRef.current) return
    dragRef.current = undefined
    keep()
  }
  const step = (event: KeyboardEvent) => {
    const by = { ArrowLeft: -KEYBOARD_STEP, ArrowRight: KEYBOARD_STEP }[event.key]
    if (by === undefined) return
    // Surrounding elements may also handle arrow keys.
    event.preventDefault()
    const { width, ...bounds } = measure()
    drawWithin(bounds, width + outwards * by)
    keep()
  }

  return (
    <div
      aria-orientation="vertical"
      className={cn(
        'absolute inset-y-0 z-10 w-1.5 cursor-col-resize touch-none transition-colors hover:bg-accent focus-visible:bg-accent active:bg-accent',
        side === 'right' ? 'right-0' : 'left-0',
        className,
      )}
      onKeyDown={step}
      onPointerCancel={end}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      role="separator"
      tabIndex={0}
      {...props}
    />
  )
}
