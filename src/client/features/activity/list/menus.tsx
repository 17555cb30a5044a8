/*
 * Holds the menu for the whole page and the renderer for the menu of a single row. The page's menu
 * has fixed items: clearing and exporting are left to the caller through callbacks, while the
 * settings item opens the Activity tab itself. A row's menu is data instead, a list of
 * `RowMenuItem` values that `RowMenu` turns into elements in the given order.
 */
import { Download, Ellipsis, Eraser, Settings } from 'lucide-react'
import { openSettings } from '../../../common/modals/settings-modal.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import type { MenuComponents } from '../../../kit/ui/menu-components.ts'

/** The page's menu, for actions on all of the activity. */
export const PageMenu = ({ onClear, onExport }: { onClear: () => void; onExport: () => void }) => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button aria-label="More" size="icon" type="button" variant="ghost">
        <Ellipsis size={16} />
      </Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="end">
      <DropdownMenuItem onSelect={onClear}>
        <Eraser />
        Clear activity…
      </DropdownMenuItem>
      <DropdownMenuItem onSelect={onExport}>
        <Download />
        Export CSV
      </DropdownMenuItem>
      <DropdownMenuItem onSelect={() => openSettings({ kind: 'page', tab: 'Activity' })}>
        <Settings />
        Activity settings
      </DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
)

/** Labels are unique within a menu. */
export type RowMenuItem = { label: string; run: () => void; destructive?: boolean } | 'separator'

/**
 * The caller passes in the components to draw with, so that one list of items fits different kinds
 * of menu. Labels become React keys, which is why they must be unique; separators have no label
 * and use their index.
 */
type RowMenuProps = Pick<MenuComponents, 'Item' | 'Separator'> & { items: readonly RowMenuItem[] }

/** The items of a row's menu, for its context menu and its button's menu alike. */
export const RowMenu = ({ Item, Separator, items }: RowMenuProps) =>
  items.map((item, index) =>
    item === 'separator' ? (
      <Separator key={`separator ${index}`} />
    ) : (
      <Item key={item.label} onSelect={item.run} {...(item.destructive && { variant: 'destructive' })}>
        {item.label}
      </Item>
    ),
  )
