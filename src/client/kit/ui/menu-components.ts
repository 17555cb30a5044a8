import * as context from './context-menu.tsx'
import * as dropdown from './dropdown-menu.tsx'

// The parts of each kind of menu, so that one function can build the same items for both.
export const contextMenuComponents = {
  Item: context.ContextMenuItem,
  Separator: context.ContextMenuSeparator,
  Shortcut: context.ContextMenuShortcut,
  Sub: context.ContextMenuSub,
  SubContent: context.ContextMenuSubContent,
  SubTrigger: context.ContextMenuSubTrigger,
}
export type MenuComponents = typeof contextMenuComponents

export const dropdownMenuComponents: MenuComponents = {
  Item: dropdown.DropdownMenuItem,
  Separator: dropdown.DropdownMenuSeparator,
  Shortcut: dropdown.DropdownMenuShortcut,
  Sub: dropdown.DropdownMenuSub,
  SubContent: dropdown.DropdownMenuSubContent,
  SubTrigger: dropdown.DropdownMenuSubTrigger,
}
