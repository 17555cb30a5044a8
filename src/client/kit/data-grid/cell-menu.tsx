/*
 * Writes grid cells to the clipboard and draws the menu that offers this and related actions. The
 * menu keeps no state of its own: it is open while it has an anchor, and closing only calls
 * `onClose`, so the caller must then take the anchor away. Copying, clearing and pasting are
 * handed in as well.
 */
import type { ReactNode } from 'react'
import { copyForms, type KindOfCell } from '../tools/clipboard-forms.ts'
import { formatAcceleratorText } from '../tools/format-accelerator.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuSeparator, DropdownMenuShortcut } from '../ui/dropdown-menu.tsx'
import { showError } from '../ui/toast/index.ts'
import { formsOfCells } from './clipboard-text.ts'
import type { GridAnchor } from './data-grid.tsx'

type CellMenuProps = {
  /** Where the menu opens. Undefined while it is closed. */
  anchor: GridAnchor | undefined
  /** Further items from the caller. */
  children?: ReactNode
  /**
   * Without it, Cut and Paste are not drawn.
   */
  edit?: { clearBlock: () => void; pasteText: (text: string) => void }
  /** The element that gets the focus after the menu closes. */
  home: HTMLElement | null
  onAsk?: (() => void) | undefined
  onClose: () => void
  /**
   * Has to reject when copying failed, because Cut clears the block once this resolves. The menu
   * drops the rejection, so any message about it must come from here.
   */
  copy: (withHeaders?: boolean) => Promise<void>
}

/** The text may be a promise, because some texts are made by the main process first. */
export const writeToClipboard = async (text: string | Promise<string>, kindOf?: KindOfCell): Promise<void> => {
  // Awaiting inside the `try` means that a text which could not be made is reported like a failed
  // write.
  try {
    await copyForms(formsOfCells(await text, kindOf))
  } catch (cause) {
    showError('Couldn’t copy the cells', { cause })
    // Passed on after the toast, so that a caller can still tell that nothing was copied.
    throw cause
  }
}

export function CellMenu({ anchor, children, copy, edit, home, onAsk, onClose }: CellMenuProps) {
  // The failure handler stands beside `pasteText`, not after it, and so answers for the read
  // alone: an error thrown while pasting is not shown as an unreadable clipboard.
  const paste = () =>
    navigator.clipboard.readText().then(edit?.pasteText, (cause: unknown) => showError('Couldn’t read the clipboard', { cause }))
  // If copying fails, don't clear the cells.
  const cut = () => copy().then(edit?.clearBlock, () => {})
  return (
    <DropdownMenu onOpenChange={(isOpen) => !isOpen && onClose()} open={anchor !== undefined}>
      <DropdownMenuContent
        align="start"
        anchor={anchor}
        className="min-w-56"
        onCloseAutoFocus={(event) => {
          // Stops the menu from placing the focus itself, which would compete with the next line.
          // Without `preventScroll` the browser could scroll `home` into view.
          event.preventDefault()
          home?.focus({ preventScroll: true })
        }}
        sideOffset={0}
      >
        {edit && (
          <DropdownMenuItem onSelect={() => void cut()}>
            Cut
            <DropdownMenuShortcut>{formatAcceleratorText('CmdOrCtrl+X')}</DropdownMenuShortcut>
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onSelect={() => void copy().catch(() => {})}>
          Copy
          <DropdownMenuShortcut>{formatAcceleratorText('CmdOrCtrl+C')}</DropdownMenuShortcut>
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => void copy(true).catch(() => {})}>Copy with column names</DropdownMenuItem>
        {edit && (
          <DropdownMenuItem onSelect={() => void paste()}>
            Paste
            <DropdownMenuShortcut>{formatAcceleratorText('CmdOrCtrl+V')}</DropdownMenuShortcut>
          </DropdownMenuItem>
        )}
        {onAsk && <DropdownMenuItem onSelect={onAsk}>Ask about the selection</DropdownMenuItem>}
        {children && (
          <>
            <DropdownMenuSeparator />
            {children}
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
