/*
 * Draws the search input as a combobox that steers a list elsewhere in the page. It holds no state
 * of its own: the words and the selection come in as props, and typing and key presses go back out
 * through their callbacks. The selected row is announced by an id made of `listId` and the row's
 * index.
 */
import { Search } from 'lucide-react'
import type { Ref } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import type { CommandMenuRow } from './menu-row.ts'
import type { CommandMenuSelection } from './menu-selection.ts'

/**
 * The tests find both the menu's dialog and the bar's button by these exact words.
 */
export const COMMAND_MENU_PLACEHOLDER = 'Search chats, files, pages, apps and settings'

type CommandMenuFieldProps = {
  className?: string
  containerClassName?: string
  listId: string
  onValueChange: (words: string) => void
  placeholder: string
  ref?: Ref<HTMLInputElement>
  rows: readonly CommandMenuRow[]
  selection: CommandMenuSelection
  value: string
}

/** The command menu's search field. It keeps the focus while the arrow keys move through the list. */
export function CommandMenuField(props: CommandMenuFieldProps) {
  const { className, containerClassName, listId, onValueChange, placeholder, ref, rows, selection, value } = props
  // The index counts headings too, just as the list numbers its rows, so both need the same
  // `rows`. With a heading at 0 and the selected item at 2, the id ends in `-2`. Without a match
  // the index is -1, and no row is announced.
  const selected = rows.findIndex(({ id }) => id === selection.id)
  return (
    <div className={cn('flex h-10 items-center gap-2 px-3', containerClassName)}>
      <Search className="shrink-0 text-muted-foreground" size={16} />
      <input
        aria-activedescendant={selected < 0 ? undefined : `${listId}-${selected}`}
        aria-autocomplete="list"
        aria-controls={listId}
        aria-expanded
        aria-label={placeholder}
        autoComplete="off"
        autoCorrect="off"
        className={cn(
          'h-full min-w-0 flex-1 bg-transparent text-sm text-foreground outline-none placeholder:text-muted-foreground',
          className,
        )}
        onChange={({ target }) => onValueChange(target.value)}
        onKeyDown={selection.onKeyDown}
        placeholder={placeholder}
        ref={ref}
        role="combobox"
        spellCheck={false}
        type="text"
        value={value}
      />
    </div>
  )
}
