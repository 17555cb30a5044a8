import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { inboxWidthAtom } from '../../../atoms/window-layout.ts'
import { OstrelSidebarRail, type RailBounds } from './sidebar-rail.tsx'

type ChatColumnProps = {
  bounds: RailBounds
  /** The inbox. */
  children: ReactNode
  isAtOnce?: boolean
  isOpen: boolean
  /** It lies over the chat, and goes with the next press elsewhere. */
  isOver?: boolean
  onCollapse: () => void
}

/** The inbox column beside a chat. */
export function ChatColumn({ children, isOver = false, ...rail }: ChatColumnProps) {
  const column = useRef<HTMLDivElement>(null)
  useLeaving(isOver && rail.isOpen, column, rail.onCollapse)
  return (
    <OstrelSidebarRail {...rail} isOver={isOver} label="Resize the inbox" widthAtom={inboxWidthAtom}>
      <div className="relative h-full" ref={column}>
        {children}
        {isOver && <div className="pointer-events-none absolute inset-y-0 right-0 w-px bg-border" />}
      </div>
    </OstrelSidebarRail>
  )
}

/** What belongs to the column although it is drawn elsewhere: its menus, its handle, and what opens it. */
const BELONGS = '[role=menu], [role=separator], [data-inbox-toggle], nav'

function useLeaving(isLeft: boolean, column: { current: HTMLElement | null }, onLeave: () => void) {
  const leave = useEffectEvent(onLeave)
  useEffect(() => {
    if (!isLeft) return undefined
    const press = ({ target }: PointerEvent) => {
      if (target instanceof Element && !column.current?.contains(target) && !target.closest(BELONGS)) leave()
    }
    const key = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.defaultPrevented && column.current?.contains(document.activeElement)) leave()
    }
    document.addEventListener('pointerdown', press)
    document.addEventListener('keydown', key)
    return () => {
      document.removeEventListener('pointerdown', press)
      document.removeEventListener('keydown', key)
    }
  }, [column, isLeft])
}
