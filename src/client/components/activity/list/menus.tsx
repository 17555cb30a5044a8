/*
 * Holds the menu for the activity as a whole and the items of the menus on single rows. The page
 * menu hands clearing and exporting to its owner and opens the settings itself. Row items are
 * plain data, turned into elements by whichever menu components are passed in.
 */
import { Download, Ellipsis, Eraser, Settings } from 'lucide-react'
import { openSettings } from '../../../atoms/settings-modal.ts'
import { Button } from '../../ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/dropdown-menu.tsx'
import type { MenuComponents } from '../../ui/menu-components.ts'

/** What can be done with all of the activity. */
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

/** No two labels of a menu are the same. */
export type RowMenuItem = { label: string; run: () => void; destructive?: boolean } | 'separator'

/**
 * `Item` and `Separator` come from the caller because a row has a context menu and a dropdown
 * menu, whose parts can't stand in for each other. Labels double as React keys, while separators
 * are keyed by their index.
 */
type RowMenuProps = Pick<MenuComponents, 'Item' | 'Separator'> & { items: readonly RowMenuItem[] }

/** The rows of either of a row's menus. */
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
