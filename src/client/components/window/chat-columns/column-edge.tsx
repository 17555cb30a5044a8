import type { ComponentProps, KeyboardEvent, PointerEvent, RefObject } from 'react'
import { cn } from '../../../lib/cn.ts'

/** The widths that a column can have, in layout pixels. */
export type ColumnBounds = { narrowest: number; widest: number }
/** Where a drag began. While there is one, the column follows nothing else. */
export type EdgeDrag = { startX: number; startWidth: number; zoom: number }

type ColumnEdgeProps = ComponentProps<'div'> & {
  /** The side of the column that it stands on. */
  side: 'left' | 'right'
  dragRef: RefObject<EdgeDrag | undefined>
  /** The column as it is now, which may be on its way to what is kept. */
  measure: () => ColumnBounds & { width: number }
  /** Draws the column at a width. */
  draw: (width: number) => void
  /** Keeps the width that was drawn last. */
  keep: () => void
  /** It was dragged narrower than the column can be, where it stops without this. */
  onCollapse?: () => void
}

/** Pixels that a press of an arrow key moves the edge by. */
const KEYBOARD_STEP = 16

/** The edge of a column, which a person drags or moves with the arrow keys. */
export function ColumnEdge({ className, draw, dragRef, keep, measure, onCollapse, side, ...props }: ColumnEdgeProps) {
  const outwards = side === 'right' ? 1 : -1
  const drawWithin = ({ narrowest, widest }: ColumnBounds, width: number) => draw(Math.min(widest, Math.max(narrowest, width)))

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    // Layout pixels are smaller than the pointer's while the window is zoomed in.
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
    // What stands around it may answer arrows too.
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
