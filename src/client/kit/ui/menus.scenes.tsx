/*
 * Small components for `menus.browser.test.ts`, which opens them by their exported names. Where a
 * test needs to know what was chosen, the scene keeps it in state and prints it in an `<output>`
 * outside the menu, so it can be read after the menu has closed. The labels and their order
 * matter, because the tests find items by name and move through them by keyboard.
 */
import { useState } from 'react'
import { Button } from './button.tsx'
import { ContextMenu, ContextMenuCheckboxItem, ContextMenuContent, ContextMenuItem, ContextMenuTrigger } from './context-menu.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from './dropdown-menu.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './select.tsx'

/**
 * Has one item of each kind the tests need: a plain one, a disabled one, one that keeps the menu
 * open, and a submenu, which must stay last because a test reaches it with End.
 */
export function FileMenu() {
  const [chosen, setChosen] = useState<string[]>([])
  // Returns a handler that appends the name to the list. Choosing "Star" and then "Open" prints
  // "Star Open".
  const choose = (name: string) => () => setChosen([...chosen, name])
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button>File</Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          <DropdownMenuItem onSelect={choose('Open')}>Open</DropdownMenuItem>
          <DropdownMenuItem disabled onSelect={choose('Print')}>
            Print
          </DropdownMenuItem>
          <DropdownMenuItem
            onSelect={(event) => {
              // Preventing the default keeps the menu open. `choose` only creates the handler, so
              // it is called a second time to run it.
              event.preventDefault()
              choose('Star')()
            }}
          >
            Star
          </DropdownMenuItem>
          <DropdownMenuSub>
            <DropdownMenuSubTrigger>Move to</DropdownMenuSubTrigger>
            <DropdownMenuSubContent>
              <DropdownMenuItem onSelect={choose('House')}>House</DropdownMenuItem>
            </DropdownMenuSubContent>
          </DropdownMenuSub>
        </DropdownMenuContent>
      </DropdownMenu>
      <output>{chosen.join(' ')}</output>
    </>
  )
}

/** Too many folders for a small window. */
export const ManyFolders = () => (
  <DropdownMenu>
    <DropdownMenuTrigger asChild>
      <Button>File</Button>
    </DropdownMenuTrigger>
    <DropdownMenuContent align="start">
      <DropdownMenuSub>
        <DropdownMenuSubTrigger>Move to</DropdownMenuSubTrigger>
        <DropdownMenuSubContent>
          {Array.from({ length: 20 }, (_, index) => (
            <DropdownMenuItem key={index}>Folder {index + 1}</DropdownMenuItem>
          ))}
        </DropdownMenuSubContent>
      </DropdownMenuSub>
    </DropdownMenuContent>
  </DropdownMenu>
)

/** A page whose lower edge leaves no space for the menu below the pointer. */
export function RowMenu() {
  // Holds only the latest choice. It starts as "nothing", so that a test can tell that no item was
  // chosen.
  const [chosen, setChosen] = useState('nothing')
  // Kept here and not in the menu's content, so the check mark is still right when the menu is
  // opened again.
  const [isHidden, setHidden] = useState(false)
  // The trigger fills the window, so a right-click at any point opens the menu there.
  return (
    <ContextMenu modal={false}>
      <ContextMenuTrigger className="fixed inset-0">
        <output>{chosen}</output>
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuCheckboxItem checked={isHidden} onCheckedChange={setHidden}>
          Hidden files
        </ContextMenuCheckboxItem>
        <ContextMenuItem disabled onSelect={() => setChosen('Rename')}>
          Rename
        </ContextMenuItem>
        <ContextMenuItem onSelect={() => setChosen('Delete')} variant="destructive">
          Delete
        </ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}

/**
 * The values are "1" to "3" and differ from the texts, so the default "2" must appear as
 * "February".
 */
export const Months = () => (
  <Select defaultValue="2">
    <SelectTrigger aria-label="Month">
      <SelectValue />
    </SelectTrigger>
    <SelectContent align="end" position="popper">
      {['January', 'February', 'March'].map((month, index) => (
        <SelectItem key={month} value={`${index + 1}`}>
          {month}
        </SelectItem>
      ))}
    </SelectContent>
  </Select>
)
