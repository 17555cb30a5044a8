import type { ReactNode } from 'react'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { cn } from '../../kit/tools/cn.ts'
import { late } from '../../kit/ui/late.tsx'
import { NavControls, type TabSteps } from '../../kit/ui/nav-controls.tsx'
import { TELLS_WIDE_ROW, type RowSlotRefs } from '../../common/tabs/row-slots.ts'
import type { TabLocation } from '../../common/tabs/tab-surface.ts'
import { RowField } from '../../kit/ui/row-field.tsx'

// Loaded together with the rest of Files.
const LocationTrail = late(async () => (await import('./location-trail.tsx')).LocationTrail)
const Omnibar = late(async () => (await import('../../features/browser/address-field/omnibar.tsx')).Omnibar)
const AppTrail = late(async () => (await import('../../features/apps/app-trail.tsx')).AppTrail)
const TaskTrail = late(async () => (await import('../../features/chat/tasks/task-trail.tsx')).TaskTrail)

type TabLocationRowProps = {
  icon: ReactNode
  /** The place to show, unless it is a folder's path. */
  title: string
  location?: TabLocation
  /** Opens a web page in the tab. */
  onSite: (url: string) => void
  /** Takes the tab to an address. */
  onVisit: (href: string) => void
  href: string
  /** Without it, the back and forward buttons are the window's. */
  steps?: TabSteps
  /** The places that the screen below fills with its controls. */
  slots: RowSlotRefs
  trailing?: ReactNode
}

/** The row above a tab's screen: back and forward, the address, and the screen's controls. */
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
  <div
    className="@container relative flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5 text-sm select-none"
    data-location-row
  >
    {steps && <NavControls steps={steps} />}
    <span className="empty:hidden" ref={slots.reload} />
    <span className="empty:hidden" ref={slots.lead} />
    <RowField isBlank={location.kind === 'newTab'}>
      <Omnibar
        className="[&_svg]:shrink-0"
        end={<span className="contents" ref={slots.field} />}
        // A new tab's field has the focus. The key replaces that field once the tab shows something, which then gets the focus.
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
    <span className={cn('flex flex-none items-center gap-0.5 empty:hidden', TELLS_WIDE_ROW)} ref={slots.tail} />
    {trailing}
  </div>
)

function rootOf(href: string): string | undefined {
  const screen = matchScreen(href)
  return screen.kind === 'computer' ? screen.root : undefined
}
