/*
 * Wraps the shared menu rows in two menus: a context menu, which can add a submenu for sorting,
 * and the dropdown behind the toolbar's More button. Both give the focus to the caller when they
 * close. They differ in when the actions are determined: the context menu receives them as a prop,
 * while the dropdown asks for them when its content is rendered.
 */
import { ArrowDownUp, Ellipsis } from 'lucide-react'
import { Button } from '../../../kit/ui/button.tsx'
import {
  ContextMenuContent,
  ContextMenuRadioGroup,
  ContextMenuRadioItem,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
} from '../../../kit/ui/context-menu.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { contextMenuComponents, dropdownMenuComponents } from '../../../kit/ui/menu-components.ts'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import type { SortKey } from '../../../common/files/listing/sorting.ts'
import { SORT_BY } from '../page/sort-by.ts'
import { FolderMenuItems } from './folder-menu-items.tsx'
import type { MenuActions } from './menu-actions.ts'

type MenuProps = {
  actions: MenuActions
  /** Sets the focus after the menu has closed, instead of returning it to the menu's button. */
  onClosed: () => void
}

/**
 * The menu would move the focus itself after closing. Preventing that default leaves the focus
 * entirely to `onClosed`, so a callback that sets none leaves it unplaced.
 */
const closing = (onClosed: () => void) => (event: Event) => {
  event.preventDefault()
  onClosed()
}

/**
 * Sorting is offered only if `onSortKey` and `sort` are both given and the menu belongs to no row.
 * Its separator is left out if there are no actions above it. Sort options marked `recentsOnly`
 * need `isRecents`.
 */
type FolderMenuProps = MenuProps & { isRecents?: boolean; onSortKey?: (key: SortKey) => void; sort?: { key: SortKey } }

/** The context menu of the row under the pointer, or of the current folder. */
export const FolderMenu = ({ actions, isRecents = false, onClosed, onSortKey, sort }: FolderMenuProps) => (
  <ContextMenuContent className="min-w-56" onCloseAutoFocus={closing(onClosed)}>
    <FolderMenuItems actions={actions} menuComponents={contextMenuComponents} />
    {!actions.item && onSortKey && sort && (
      <>
        {Object.keys(actions).length > 0 && <ContextMenuSeparator />}
        <ContextMenuSub>
          <ContextMenuSubTrigger>
            <ArrowDownUp absoluteStrokeWidth size={16} strokeWidth={1.5} />
            Sort By
          </ContextMenuSubTrigger>
          <ContextMenuSubContent>
            <ContextMenuRadioGroup
              onValueChange={(chosen: unknown) => {
                // The radio group hands over an unknown value. Looking it up yields a typed key,
                // and a value that matches no option changes nothing.
                const option = SORT_BY.find(({ key }) => key === chosen)
                if (option) onSortKey(option.key)
              }}
              value={sort.key}
            >
              {SORT_BY.filter(({ recentsOnly }) => isRecents || !recentsOnly).map(({ key, label }) => (
                <ContextMenuRadioItem key={key} value={key}>
                  {label}
                </ContextMenuRadioItem>
              ))}
            </ContextMenuRadioGroup>
          </ContextMenuSubContent>
        </ContextMenuSub>
      </>
    )}
  </ContextMenuContent>
)

/**
 * Only a function is passed through the toolbar, so it can render without working out any actions.
 */
type OverflowMenuProps = Pick<MenuProps, 'onClosed'> & {
  /** Called when the menu opens, because the toolbar doesn't render when the visible rows change. */
  actionsNow: () => MenuActions
}

/** The menu at the end of the toolbar, with the same items. */
export const FolderOverflowMenu = ({ actionsNow, onClosed }: OverflowMenuProps) => (
  <DropdownMenu>
    <ToolbarTooltip label="More">
      <DropdownMenuTrigger asChild>
        <Button aria-label="More" size="icon" variant="ghost-toolbar">
          <Ellipsis absoluteStrokeWidth size={16} strokeWidth={1.5} />
        </Button>
      </DropdownMenuTrigger>
    </ToolbarTooltip>
    <DropdownMenuContent align="end" className="min-w-56" onCloseAutoFocus={closing(onClosed)}>
      <OverflowItems actionsNow={actionsNow} />
    </DropdownMenuContent>
  </DropdownMenu>
)

/**
 * A component of its own, so that `actionsNow` runs when the open menu renders its content. Called
 * directly in FolderOverflowMenu, it would run with the toolbar and could describe an outdated
 * selection.
 */
const OverflowItems = ({ actionsNow }: Pick<OverflowMenuProps, 'actionsNow'>) => (
  <FolderMenuItems actions={actionsNow()} menuComponents={dropdownMenuComponents} newFolderFirst />
)
