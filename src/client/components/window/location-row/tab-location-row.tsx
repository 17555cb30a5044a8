import type { ReactNode } from 'react'
import { NavControls, type TabSteps } from '../../nav-controls.tsx'
import type { RowSlotRefs } from '../row-slots.ts'

type TabLocationRowProps = {
  icon: ReactNode
  /** Where the tab stands. */
  title: string
  /** Without them the arrows are the window's. */
  steps?: TabSteps
  /** The places that the screen below fills. */
  slots: RowSlotRefs
  trailing?: ReactNode
}

/** The row over what a tab shows: the way back and forward, where it stands, and the controls of its screen. */
export const TabLocationRow = ({ icon, slots, steps, title, trailing }: TabLocationRowProps) => (
  <div className="flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5 text-sm select-none">
    {steps && <NavControls steps={steps} />}
    <span className="empty:hidden" ref={slots.reload} />
    <span className="empty:hidden" ref={slots.lead} />
    <span className="flex min-w-0 flex-1 items-center gap-1.5 px-2 font-medium [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:text-muted-foreground">
      {icon}
      <span className="truncate">{title}</span>
      <span className="contents" ref={slots.field} />
    </span>
    <span className="flex gap-0.5 empty:hidden" ref={slots.tail} />
    {trailing}
  </div>
)
