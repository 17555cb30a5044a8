import type { ReactNode } from 'react'
import { late } from '../../late.tsx'
import { NavControls, type TabSteps } from '../../nav-controls.tsx'
import type { RowSlotRefs } from '../row-slots.ts'
import type { TabLocation } from '../tab-surface.ts'

// Folders come with the rest of Files.
const LocationTrail = late(async () => (await import('./location-trail.tsx')).LocationTrail)
const TaskTrail = late(async () => (await import('../../task/task-trail.tsx')).TaskTrail)

type TabLocationRowProps = {
  icon: ReactNode
  /** Where the tab stands, for what lies on no way of folders. */
  title: string
  location?: TabLocation
  /** Takes the tab to an address. */
  onVisit: (href: string) => void
  /** Without them the arrows are the window's. */
  steps?: TabSteps
  /** The places that the screen below fills. */
  slots: RowSlotRefs
  trailing?: ReactNode
}

/** The row over what a tab shows: the way back and forward, where it stands, and the controls of its screen. */
export const TabLocationRow = ({ icon, location, onVisit, slots, steps, title, trailing }: TabLocationRowProps) => (
  <div className="@container flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5 text-sm select-none">
    {steps && <NavControls steps={steps} />}
    <span className="empty:hidden" ref={slots.reload} />
    <span className="empty:hidden" ref={slots.lead} />
    <span className="flex min-w-0 flex-1 items-center gap-1.5 px-1 [&_svg]:shrink-0">
      {location?.kind === 'file' || location?.kind === 'folder' ? (
        <LocationTrail location={location} onVisit={onVisit} />
      ) : location?.kind === 'task' && location.chat ? (
        <TaskTrail chat={location.chat} onVisit={onVisit} title={location.title} />
      ) : (
        <span className="flex min-w-0 items-center gap-1.5 px-1 font-medium [&>svg]:size-4 [&>svg]:text-muted-foreground">
          {icon}
          <span className="truncate">{title}</span>
        </span>
      )}
      <span className="contents" ref={slots.field} />
    </span>
    <span className="flex flex-none items-center gap-0.5 empty:hidden" ref={slots.tail} />
    {trailing}
  </div>
)
