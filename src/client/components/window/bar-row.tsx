import type { ReactNode } from 'react'
import { WindowControls } from './window-controls.tsx'

export type BarRowProps = {
  /** The button of the app's menu. Where there is none, the system draws the window's buttons in its place. */
  menu?: ReactNode
  leading?: ReactNode
  tabs?: ReactNode
  trailing?: ReactNode
}

const ROOM_FOR_SYSTEM_BUTTONS = { paddingLeft: 'calc(5rem / var(--app-zoom, 1))' }

/**
 * How the bar across the window's top is laid out. What lies free of controls moves the window, but not while anything is open over
 * it: that must get its presses.
 */
export const BarRow = ({ leading, menu, tabs, trailing }: BarRowProps) => (
  <header
    className="flex h-(--bar-height) flex-none items-center gap-0.5 pr-1.5 pl-4 text-muted-foreground [app-region:drag] in-data-overlay-open:[app-region:no-drag] [&_:is(button,[role=tab])]:[app-region:no-drag]"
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
