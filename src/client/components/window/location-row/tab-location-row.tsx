import type { ReactNode } from 'react'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { late } from '../../late.tsx'
import { NavControls, type TabSteps } from '../../nav-controls.tsx'
import type { RowSlotRefs } from '../row-slots.ts'
import type { TabLocation } from '../tab-surface.ts'
import { RowField } from './row-field.tsx'

// Folders come with the rest of Files.
const LocationTrail = late(async () => (await import('./location-trail.tsx')).LocationTrail)
const Omnibar = late(async () => (await import('../browser/address-field/omnibar.tsx')).Omnibar)
const AppTrail = late(async () => (await import('../apps/app-trail.tsx')).AppTrail)
const TaskTrail = late(async () => (await import('../../task/task-trail.tsx')).TaskTrail)

type TabLocationRowProps = {
  icon: ReactNode
  /** Where the tab stands, for what lies on no way of folders. */
  title: string
  location?: TabLocation
  /** Takes the tab to a page of the web. */
  onSite: (url: string) => void
  /** Takes the tab to an address. */
  onVisit: (href: string) => void
  /** The tab's own address. */
  href: string
  /** Without them the arrows are the window's. */
  steps?: TabSteps
  /** The places that the screen below fills. */
  slots: RowSlotRefs
  trailing?: ReactNode
}

/** The row over what a tab shows: the way back and forward, where it stands, and the controls of its screen. */
export const TabLocationRow = ({
  href,
  icon,
  location = { kind: 'newTab' },
  onSite,
  onVisit,
  slots,
  steps,
  title,
  trailing,
}: TabLocationRowProps) => (
  <div className="@container relative flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5 text-sm select-none">
    {steps && <NavControls steps={steps} />}
    <span className="empty:hidden" ref={slots.reload} />
    <span className="empty:hidden" ref={slots.lead} />
    <RowField isBlank={location.kind === 'newTab'}>
      <Omnibar
        className="[&_svg]:shrink-0"
        end={<span className="contents" ref={slots.field} />}
        // The field of a new tab has the keyboard, which belongs to what the tab shows next.
        key={location.kind === 'newTab' ? 'new' : 'there'}
        location={location}
        onSite={onSite}
        onVisit={onVisit}
        root={rootOf(href)}
      >
        {location.kind === 'file' || location.kind === 'folder' ? (
          <LocationTrail location={location} onVisit={onVisit} />
        ) : location.kind === 'app' ? (
          <AppTrail name={location.name} onVisit={onVisit} />
        ) : location.kind === 'task' && location.chat ? (
          <TaskTrail chat={location.chat} onVisit={onVisit} title={location.title} />
        ) : (
          <span className="flex min-w-0 items-center gap-1.5 px-1 font-medium [&>svg]:size-4 [&>svg]:text-muted-foreground">
            {icon}
            <span className="truncate">{title}</span>
          </span>
        )}
      </Omnibar>
    </RowField>
    <span className="flex flex-none items-center gap-0.5 empty:hidden" ref={slots.tail} />
    {trailing}
  </div>
)

function rootOf(href: string): string | undefined {
  const screen = matchScreen(href)
  return screen.kind === 'computer' ? screen.root : undefined
}
