import { atom, useSetAtom } from 'jotai'
import { PanelLeft } from 'lucide-react'
import { useEffectEvent, useLayoutEffect } from 'react'
import { createPortal } from 'react-dom'
import { isSiteGroup } from '../../../shared/tab-groups.ts'
import { useTabId } from '../../kit/hooks/active-tab.ts'
import { Button } from '../../kit/ui/button.tsx'
import { DropdownMenuItem } from '../../kit/ui/dropdown-menu.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { useGroupTab } from './group-tab.ts'

/** A column at the left that can be put away: the chats, the places in Files, or the folder of an open file. */
export type LeftColumn = { isOpen: boolean; name: 'folder' | 'inbox' | 'sidebar'; onToggle: () => void }

/** The columns of screens, by strip tab. The button for that of the selected tab is in the window's bar. */
export const leftColumnsAtom = atom<Readonly<Record<string, LeftColumn>>>({})

/** Marks the buttons, so that a column which covers something doesn't close before its button has been clicked. */
export const COLUMN_TOGGLE_ATTRIBUTE = 'data-column-toggle'

const labelOf = ({ isOpen, name }: Pick<LeftColumn, 'isOpen' | 'name'> = { isOpen: false, name: 'sidebar' }) =>
  `${isOpen ? 'Hide' : 'Show'} the ${name}`

/** Shows or hides a column. Without one, the button is off. */
export function ColumnToggle({ className, column, isInBar }: { className?: string; column: LeftColumn | undefined; isInBar?: boolean }) {
  return (
    <ToolbarTooltip label={labelOf(column)} {...(isInBar && { chord: 'toggleInbox' })}>
      <Button
        {...{ [COLUMN_TOGGLE_ATTRIBUTE]: '' }}
        aria-pressed={column?.isOpen ?? false}
        className={className}
        disabled={!column}
        onClick={column?.onToggle}
        size="icon"
        type="button"
        variant="ghost-toolbar"
      >
        <PanelLeft absoluteStrokeWidth size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
}

/** The strip tab whose button in the window's bar is for the caller's screen. Beside a chat there is none, because the bar has the inbox's. */
function useTabOfBar(): string | undefined {
  const group = useGroupTab()?.group
  const strip = useTabId()
  return group === undefined || isSiteGroup(group) ? strip : undefined
}

type ScreenColumnToggleProps = LeftColumn & {
  /** The place in the row above the screen, for a screen beside a chat. */
  slot: HTMLElement | undefined
  /** For a column with a `ColumnMenuItem`. */
  className?: string
}

/** The button for the column of the caller's screen, in the window's bar or in the row above the screen. */
export function ScreenColumnToggle({ className, slot, ...column }: ScreenColumnToggleProps) {
  const { isOpen, name, onToggle } = column
  const tab = useTabOfBar()
  const setColumns = useSetAtom(leftColumnsAtom)
  const toggle = useEffectEvent(onToggle)
  useLayoutEffect(() => {
    if (tab === undefined) return undefined
    setColumns((columns) => ({ ...columns, [tab]: { isOpen, name, onToggle: () => toggle() } }))
    return () => setColumns(({ [tab]: _gone, ...others }) => others)
  }, [isOpen, name, setColumns, tab])
  return tab === undefined && slot ? createPortal(<ColumnToggle className={className} column={column} />, slot) : null
}

/** The same as a menu row, where the button is in the row above the screen. */
export function ColumnMenuItem(column: LeftColumn) {
  if (useTabOfBar() !== undefined) return null
  return (
    <DropdownMenuItem onClick={column.onToggle}>
      <PanelLeft size={16} />
      {labelOf(column)}
    </DropdownMenuItem>
  )
}
