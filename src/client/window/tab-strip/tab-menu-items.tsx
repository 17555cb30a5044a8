import type { ReactNode } from 'react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../shared/shortcuts.ts'
import { formatAcceleratorText } from '../../kit/tools/format-accelerator.ts'
import { DropdownMenu, DropdownMenuContent } from '../../kit/ui/dropdown-menu.tsx'
import { dropdownMenuComponents, type MenuComponents } from '../../kit/ui/menu-components.ts'
import { useOpeningReleaseGuard } from '../../kit/ui/opening-release-guard.ts'

export type TabMenuRow =
  | 'separator'
  | { label: string; chord?: WindowShortcutId; isDisabled?: boolean; run: () => void }
  | { label: string; rows: readonly TabMenuRow[] }

type Point = { x: number; y: number }

/** The rows of a tab's menu, rendered with the components of either kind of menu. */
const TabMenuItems = ({ components, rows }: { components: MenuComponents; rows: readonly TabMenuRow[] }): ReactNode => {
  const { Item, Separator, Shortcut, Sub, SubContent, SubTrigger } = components
  return rows.map((row, index) => {
    if (row === 'separator') return <Separator key={index} />
    if ('rows' in row) {
      return (
        <Sub key={index}>
          <SubTrigger>{row.label}</SubTrigger>
          <SubContent className="max-w-72">
            <TabMenuItems components={components} rows={row.rows} />
          </SubContent>
        </Sub>
      )
    }
    const accelerator = row.chord && resolveAccelerator(WINDOW_SHORTCUTS[row.chord].accelerator, isMacOS())
    return (
      <Item disabled={row.isDisabled} key={index} onSelect={row.run}>
        <span className="truncate">{row.label}</span>
        {accelerator && <Shortcut>{formatAcceleratorText(accelerator)}</Shortcut>}
      </Item>
    )
  })
}

/** Mounted only while the menu is open, so that releasing the button that opened it doesn't choose a row. */
function TabMenuContent({ at, rows }: { at: Point; rows: readonly TabMenuRow[] }) {
  return (
    <DropdownMenuContent
      align="start"
      anchor={{ getBoundingClientRect: () => new DOMRect(at.x, at.y) }}
      className="min-w-52"
      sideOffset={0}
      {...useOpeningReleaseGuard()}
    >
      <TabMenuItems components={dropdownMenuComponents} rows={rows} />
    </DropdownMenuContent>
  )
}

/** The context menu of a tab, or of the space beside the tabs. It is open while `at` is set. */
export const TabMenuAtPoint = ({ at, onDismiss, rows }: { at: Point | undefined; onDismiss: () => void; rows: readonly TabMenuRow[] }) => (
  <DropdownMenu modal={false} onOpenChange={(isOpen) => !isOpen && onDismiss()} open={at !== undefined}>
    {at && <TabMenuContent at={at} rows={rows} />}
  </DropdownMenu>
)
