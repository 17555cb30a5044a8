/*
 * Draws the search button in the window's bar and ties it to the shared open state, so a click and
 * the keyboard shortcut act on the same atom.
 */
import { useAtom } from 'jotai'
import { Search } from 'lucide-react'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { COMMAND_MENU_PLACEHOLDER } from './command-menu-field.tsx'
import { commandMenuOpenAtom } from './command-menu-open.ts'

/** Opens the command menu from the window's bar. */
export function CommandMenuButton() {
  // During setup, a write of true is stored as undefined, so a click leaves the menu closed.
  const [isOpen, setOpen] = useAtom(commandMenuOpenAtom)
  return (
    <ToolbarTooltip chord="commandMenu" label={COMMAND_MENU_PLACEHOLDER}>
      <Button
        aria-expanded={isOpen}
        aria-haspopup="dialog"
        onClick={() => setOpen(!isOpen)}
        size="icon"
        type="button"
        variant="ghost-toolbar"
      >
        <Search />
      </Button>
    </ToolbarTooltip>
  )
}
