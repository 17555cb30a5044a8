import { Menu } from 'lucide-react'
import type { MouseEvent } from 'react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { rpcClient } from '../../rpc/client.ts'
import { Button } from '../ui/button.tsx'
import { ToolbarTooltip } from '../ui/toolbar-tooltip.tsx'
import { BarRow, type BarRowProps } from './bar-row.tsx'

/** The bar across the window's top, with what belongs to the window and to no tab. */
export const WindowBar = (props: Omit<BarRowProps, 'menu'>) => <BarRow {...props} menu={!isMacOS() && <AppMenuButton />} />

/** The way to the app's menu where windows have no menu bar. */
export function AppMenuButton() {
  const open = ({ currentTarget }: MouseEvent) => {
    const { bottom, left } = currentTarget.getBoundingClientRect()
    // Without a connection there is no menu; the window says so itself.
    rpcClient.appCommands.showMenu.call({ x: left, y: bottom }).catch(() => undefined)
  }
  return (
    <ToolbarTooltip label="Menu">
      <Button aria-haspopup="menu" onClick={open} size="icon" type="button" variant="ghost-toolbar">
        <Menu />
      </Button>
    </ToolbarTooltip>
  )
}
