import { useAtom } from 'jotai'
import { useCallback, useLayoutEffect, useRef, type ReactNode } from 'react'
import { useReducedMotion } from '../../kit/hooks/use-reduced-motion.ts'
import type { KeptAtom } from '../../common/base/kept-state.ts'
import { cn } from '../../kit/tools/cn.ts'
import { RAIL_FADE, RAIL_SLIDE } from '../../kit/tools/motion.ts'
import { ColumnEdge, type ColumnBounds, type EdgeDrag } from '../../kit/ui/column-edge.tsx'

type SidebarRailProps = {
  /** The atom that saves its width. */
  widthAtom: KeptAtom<number>
  bounds: ColumnBounds
  isOpen: boolean
  /** Opens and closes without an animation. */
  isAtOnce?: boolean
  /** Covers what is beside it, instead of making it narrower. */
  isOver?: boolean
  /** The accessible name of the resize handle. */
  label: string
  /** Called when the edge is dragged beyond the narrowest width. */
  onCollapse: () => void
  children: ReactNode
}

/** A side column that slides in and out and can be resized by its edge. */
export function OstrelSidebarRail(props: SidebarRailProps) {
  const { bounds, children, isOpen, isOver = false, label, onCollapse, widthAtom } = props
  const [width, setWidth] = useAtom(widthAtom)
  const isAtOnce = useReducedMotion() || props.isAtOnce
  /** `room` is the space that the row reserves for the column. `panel` is the column itself, which slides in at its full width. */
  const room = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const placed = useRef({ isOpen, width })
  const dragRef = useRef<EdgeDrag>(undefined)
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
    if (dragRef.current || isCollapsing.current) return
    // A width that changed in another window, or because this window was resized, applies without an animation.
    place({ isOpen, width }, !isAtOnce && placed.current.isOpen !== isOpen)
  }, [isAtOnce, isOpen, place, width])

  const collapse = () => {
    isCollapsing.current = true
    place({ isOpen: false, width: placed.current.width }, !isAtOnce)
    onCollapse()
  }

  return (
    <div
      // While the column covers the row, clip it only on the left, where it slides in.
      className={cn('relative h-full flex-none', isOver ? 'z-30 [clip-path:inset(0_-100vw_0_0)]' : 'overflow-x-clip')}
      ref={room}
    >
      <div className={cn('absolute inset-y-0 left-0', isOver && isOpen && 'shadow-float-lg')} inert={!isOpen} ref={panel}>
        {children}
        <ColumnEdge
          aria-label={label}
          aria-valuemax={bounds.widest}
          aria-valuemin={bounds.narrowest}
          aria-valuenow={width}
          dragRef={dragRef}
          draw={(next) => place({ isOpen: true, width: next }, false)}
          keep={() => setWidth(Math.round(placed.current.width))}
          measure={() => ({ ...bounds, width: placed.current.width })}
          onCollapse={collapse}
          side="right"
        />
      </div>
    </div>
  )
}
