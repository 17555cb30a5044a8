import type { ReactNode } from 'react'
import { WindowControls } from './window-controls.tsx'

export type BarRowProps = {
  /** The button for the app's menu. Without one, leave room for the window buttons that the system draws there. */
  menu?: ReactNode
  leading?: ReactNode
  tabs?: ReactNode
  trailing?: ReactNode
}

const ROOM_FOR_SYSTEM_BUTTONS = { paddingLeft: 'calc(5rem / var(--app-zoom, 1))' }

/**
 * The layout of the bar at the top of the window. Its empty areas drag the window, except while something is open above them, which must
 * receive the clicks.
 */
export const BarRow = ({ leading, menu, tabs, trailing }: BarRowProps) => (
  <header
    className="flex h-(--bar-height) flex-none items-center gap-0.5 pr-1.5 pl-4 [@media(display-mode:unframed)]:pl-[max(1rem,calc(var(--buttons-left,0rem)/var(--app-zoom,1)+0.375rem))] text-muted-foreground [app-region:drag] in-data-overlay-open:[app-region:no-drag] [&_:is(button,[role=tab])]:[app-region:no-drag]"
    style={menu ? undefined : ROOM_FOR_SYSTEM_BUTTONS}
  >
    {menu}
    {leading && <div className="flex flex-none">{leading}</div>}
    <div className="min-w-0 flex-1 px-2">{tabs}</div>
    {trailing && (
      <div className="flex flex-none items-center gap-0.5" data-window-corner>
        {trailing}
      </div>
    )}
    <WindowControls />
  </header>
)
