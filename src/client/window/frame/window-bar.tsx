import { Menu } from 'lucide-react'
import type { MouseEvent } from 'react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { BarRow, type BarRowProps } from '../../common/base/bar-row.tsx'

/** The bar at the top of the window, with the controls that belong to no tab. */
export const WindowBar = (props: Omit<BarRowProps, 'menu'>) => <BarRow {...props} menu={!isMacOS() && <AppMenuButton />} />

/** The button that opens the app's menu, on systems without a menu bar. */
export function AppMenuButton() {
  const open = ({ currentTarget }: MouseEvent) => {
    const { bottom, left } = currentTarget.getBoundingClientRect()
    // An error can be ignored, because the window itself says when it has lost its connection.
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
