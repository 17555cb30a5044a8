/*
 * Draws the controls for a listing, whose state and setters all come from `header`, so nothing is
 * stored here. The layout decides how much is shown: “full” adds buttons for some views, and
 * “minimal” gives way to the search while that is open. The view menu is there in the other cases
 * and offers every view, the order, the grouping and hidden files. After a choice, the focus
 * usually goes back to the listing, so that typing finds files there.
 */
import { ArrowDownWideNarrow, ChevronDown, Columns3, GalleryThumbnails, LayoutGrid, List, Table2, type LucideIcon } from 'lucide-react'
import type { ListingHeader, ListingView } from '../listing/contracts.ts'
import { Button } from '../../../kit/ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import type { FilesMenus } from './contracts.ts'
import { GROUP_BY, SORT_BY } from './sort-by.ts'

/**
 * The menu shows all of these in this order, and the full layout also has buttons for those with
 * `isToggle`. Every view needs an entry, because the menu's button looks up the icon of the
 * current view here without a fallback.
 */
const LAYOUTS: readonly { view: ListingView; label: string; icon: LucideIcon; isToggle?: true }[] = [
  { view: 'icons', label: 'Icons', icon: LayoutGrid, isToggle: true },
  { view: 'list', label: 'List', icon: List },
  { view: 'table', label: 'Table', icon: Table2, isToggle: true },
  { view: 'columns', label: 'Columns', icon: Columns3, isToggle: true },
  { view: 'gallery', label: 'Gallery', icon: GalleryThumbnails },
]

type FilesToolbarProps = Pick<FilesMenus, 'ask' | 'overflow'> & {
  /**
   * The source of everything the controls show, and the target of every change they make.
   */
  header: ListingHeader
  /**
   * Only decides whether sorting by the date last opened is offered.
   */
  isRecents: boolean
  /** Focuses the listing, because after a choice the person types to find files. */
  focusListing: () => void
}

/** The controls for the current folder: its view, the search, and asking about it. */
export function FilesToolbar({ ask, focusListing, header, isRecents, overflow }: FilesToolbarProps) {
  // `search` is placed in every layout, whether it is open or not. Only its wrapper depends on
  // `isSearchOpen`.
  const { isSearchOpen, layout, setView, view } = header
  // The search field keeps its width, and the trail beside it shrinks.
  const search = isSearchOpen ? <span className="w-52 flex-none">{header.search}</span> : header.search
  // There isn't enough space for the other controls.
  if (layout === 'minimal' && isSearchOpen) return search
  return (
    <>
      {search}
      {layout === 'full' &&
        LAYOUTS.filter(({ isToggle }) => isToggle).map(({ icon: Icon, label, view: own }) => (
          <ToolbarTooltip key={own} label={`As ${label.toLowerCase()}`}>
            <Button
              aria-label={`As ${label.toLowerCase()}`}
              aria-pressed={view === own}
              onClick={({ detail }) => {
                // The view is set for mouse and keyboard alike. `detail` counts clicks and is 0
                // when the button is pressed with Enter or Space, so only the focus differs.
                setView(own)
                // Someone using the keyboard continues from this button, so only a click moves the focus.
                if (detail > 0) focusListing()
              }}
              size="icon"
              variant="ghost-toolbar"
            >
              <Icon absoluteStrokeWidth size={16} strokeWidth={1.5} />
            </Button>
          </ToolbarTooltip>
        ))}
      <ViewMenu focusListing={focusListing} header={header} isRecents={isRecents} />
      {ask}
      {overflow}
    </>
  )
}

/**
 * Repeats the views that have buttons, because those buttons are missing outside the full layout,
 * and List and Gallery never have one.
 */
function ViewMenu({ focusListing, header, isRecents }: Pick<FilesToolbarProps, 'focusListing' | 'header' | 'isRecents'>) {
  const { group, setGroup, setShowsHiddenFiles, setView, showsHiddenFiles, sort, sortBy, view } = header
  // If the buttons beside it already show the current view, this menu is mostly for the order.
  const Icon = header.layout === 'full' ? ArrowDownWideNarrow : LAYOUTS.find((one) => one.view === view)!.icon
  // The views and groupings report a change through their radio group. The sort items call
  // `sortBy` from their own click instead, so choosing the current key again reaches it too.
  return (
    <DropdownMenu>
      <ToolbarTooltip label="View">
        <DropdownMenuTrigger asChild>
          <Button aria-label="View" className="w-auto gap-0.5 px-1.5" size="icon" variant="ghost-toolbar">
            <Icon absoluteStrokeWidth size={16} strokeWidth={1.5} />
            <ChevronDown absoluteStrokeWidth size={12} strokeWidth={1.5} />
          </Button>
        </DropdownMenuTrigger>
      </ToolbarTooltip>
      <DropdownMenuContent
        align="end"
        className="min-w-48"
        onCloseAutoFocus={(event) => {
          // By default, a closing menu returns the focus to its button. That has to be prevented,
          // or it would take the focus away from the listing again. This runs however the menu
          // closes, also with Escape and without a choice.
          event.preventDefault()
          focusListing()
        }}
      >
        <DropdownMenuRadioGroup onValueChange={(next: ListingView) => setView(next)} value={view}>
          {LAYOUTS.map(({ label, view: own }) => (
            <DropdownMenuRadioItem key={own} value={own}>
              {label}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuSub>
          <DropdownMenuSubTrigger inset>Sort by</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <DropdownMenuRadioGroup value={sort.key}>
              {SORT_BY.filter(({ recentsOnly }) => isRecents || !recentsOnly).map(({ key, label }) => (
                <DropdownMenuRadioItem key={key} onClick={() => sortBy(key)} value={key}>
                  {label}
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
        <DropdownMenuSub>
          <DropdownMenuSubTrigger inset>Group by</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <DropdownMenuRadioGroup onValueChange={setGroup} value={group}>
              {GROUP_BY.map(({ group: own, label }) => (
                <DropdownMenuRadioItem key={label} value={own}>
                  {label}
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuSubContent>
        </DropdownMenuSub>
        <DropdownMenuSeparator />
        <DropdownMenuCheckboxItem className="pl-8" checked={showsHiddenFiles} onCheckedChange={setShowsHiddenFiles}>
          Show hidden files
        </DropdownMenuCheckboxItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
