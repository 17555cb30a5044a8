/*
 * Shows the closed tabs as menu rows, or one disabled row if there are none. The menu keeps no
 * state: selecting a row passes its position to `onReopen`, and the caller finds the tab that
 * belongs to it. The shortcut is shown on the first row alone, and only if the caller says that
 * the key reopens that tab.
 */
import { isMacOS } from '../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS } from '../../../shared/shortcuts.ts'
import { formatAcceleratorText } from '../../kit/tools/format-accelerator.ts'
import { ContextMenuContent, ContextMenuItem, ContextMenuLabel, ContextMenuShortcut } from '../../kit/ui/context-menu.tsx'
import type { TabPresentation } from './closed-app-tabs.tsx'

type ClosedTabsMenuProps = {
  closed: readonly TabPresentation[]
  firstIsReopenedByKey: boolean
  /**
   * `row` is the position in `closed`, counted from 0.
   */
  onReopen: (row: number) => void
}

/** The context menu of the strip's plus button. */
export const ClosedTabsMenu = ({ closed, firstIsReopenedByKey, onReopen }: ClosedTabsMenuProps) => (
  <ContextMenuContent className="max-w-72 min-w-48">
    <ContextMenuLabel>Recently closed</ContextMenuLabel>
    {!closed.length && <ContextMenuItem disabled>No closed tabs</ContextMenuItem>}
    {closed.map(({ icon, title }, row) => (
      <ContextMenuItem key={row} onSelect={() => onReopen(row)}>
        <span className="grid size-3.5 flex-none place-items-center [&_svg]:size-3.5">{icon}</span>
        <span className="truncate">{title}</span>
        {row === 0 && firstIsReopenedByKey && (
          <ContextMenuShortcut>
            {formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS.reopenTab.accelerator, isMacOS()))}
          </ContextMenuShortcut>
        )}
      </ContextMenuItem>
    ))}
  </ContextMenuContent>
)
