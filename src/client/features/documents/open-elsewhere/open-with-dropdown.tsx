/*
 * Wraps a caller's button in a dropdown that lists the programs for one file, without the default
 * one. The list scrolls within its own area, so the file manager's footer stays in view below it.
 * Opening and closing is left to the menu.
 */
import type { ReactElement } from 'react'
import type { OpenableFile } from '../../../common/files/open/open-outside.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { dropdownMenuComponents } from '../../../kit/ui/menu-components.ts'
import { MenuScrollArea } from '../../../kit/ui/menu-scroll-area.tsx'
import { FileManagerFooter } from './file-manager.tsx'
import { OpenWithCandidates } from './open-with-candidates.tsx'

type OpenWithDropdownProps = {
  align?: 'start' | 'center' | 'end'
  /** The button that opens the menu. */
  children: ReactElement
  file: OpenableFile
  /**
   * Only tells the caller about a change. The open state isn't passed in, so it can't be
   * controlled from here.
   */
  onOpenChange?: (isOpen: boolean) => void
  /**
   * False removes the footer. True isn't enough to show it, as FileManagerFooter also renders
   * nothing where useOpenInFiles is falsy.
   */
  withFileManager?: boolean
}

/** The other programs that can open a file, with the file manager below them. */
export const OpenWithDropdown = ({ align = 'end', children, file, onOpenChange, withFileManager = true }: OpenWithDropdownProps) => (
  <DropdownMenu onOpenChange={(isOpen) => onOpenChange?.(isOpen)}>
    <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
    <DropdownMenuContent align={align} className="flex flex-col overflow-hidden p-0">
      <MenuScrollArea className="max-h-72">
        <OpenWithCandidates files={[file]} menuComponents={dropdownMenuComponents} others />
      </MenuScrollArea>
      {withFileManager && <FileManagerFooter file={file} menuComponents={dropdownMenuComponents} />}
    </DropdownMenuContent>
  </DropdownMenu>
)
