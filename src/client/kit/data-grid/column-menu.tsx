import { ArrowDown, ArrowUp, Columns3, EyeOff, Pencil } from 'lucide-react'
import { Button } from '../ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../ui/dropdown-menu.tsx'
import type { GridColumn } from './types.ts'
import type { GridTable } from './use-grid-table.ts'

/** Shows and hides columns. Stays open, so that several can be changed. */
export function ColumnMenu({ columns, table }: { columns: readonly GridColumn[]; table: GridTable }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          aria-label="Columns"
          className="h-7 rounded-sm px-2 font-normal"
          disabled={!columns.length}
          size="sm"
          title="Columns"
          variant="ghost-toolbar"
        >
          <Columns3 absoluteStrokeWidth size={16} strokeWidth={1.5} />
          <span className="hidden @xl:inline">Columns</span>
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-h-96 overflow-y-auto">
        {table.getAllLeafColumns().map((column) => (
          <DropdownMenuCheckboxItem
            checked={column.getIsVisible()}
            closeOnClick={false}
            key={column.id}
            onCheckedChange={(isVisible) => column.toggleVisibility(isVisible)}
          >
            {columns[Number(column.id)]?.name ?? column.id}
          </DropdownMenuCheckboxItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

type HeaderMenuProps = {
  /** The column header's button. Undefined while the menu is closed. */
  anchor: HTMLElement | undefined
  column: ReturnType<GridTable['getColumn']>
  /** The element that gets the focus after the menu closes. */
  home: HTMLElement | null
  onClose: () => void
  onRename?: () => void
}

export function HeaderMenu({ anchor, column, home, onClose, onRename }: HeaderMenuProps) {
  const sort = (isDescending: boolean) => {
    // Otherwise, a table that is sorted like this already wouldn't sort what was edited since.
    column?.clearSorting()
    column?.toggleSorting(isDescending)
  }
  return (
    <DropdownMenu onOpenChange={(isOpen) => !isOpen && onClose()} open={anchor !== undefined}>
      <DropdownMenuContent
        align="end"
        anchor={anchor}
        onCloseAutoFocus={(event) => {
          event.preventDefault()
          // If a column is being renamed, its name field has the focus already.
          if (!home?.contains(document.activeElement)) home?.focus({ preventScroll: true })
        }}
      >
        <DropdownMenuItem onSelect={() => sort(false)}>
          <ArrowUp size={16} strokeWidth={1.5} />
          Sort ascending
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => sort(true)}>
          <ArrowDown size={16} strokeWidth={1.5} />
          Sort descending
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        {onRename && (
          <DropdownMenuItem onSelect={onRename}>
            <Pencil size={16} strokeWidth={1.5} />
            Rename…
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onSelect={() => column?.toggleVisibility(false)}>
          <EyeOff size={16} strokeWidth={1.5} />
          Hide
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
