/*
 * Shows the running extensions as a row of icon buttons, followed by a menu for the rest. Buttons
 * and menu entries both go through press, which has popupPlace turn an element's position into a
 * point on the screen and sends it with the extension's id and the page's target. Nothing here
 * changes the list: unpinning only sends a call, and the row changes when useBrowserExtensions
 * delivers a new list.
 */
import { PinOff, Puzzle, Store } from 'lucide-react'
import { useRef } from 'react'
import type { ListedExtension } from '../../../../shared/browser/extensions.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../../kit/ui/context-menu.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'
import { contextMenuComponents, dropdownMenuComponents, type MenuComponents } from '../../../kit/ui/menu-components.ts'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { act } from './act.ts'
import { ExtensionIcon } from './extension-icon.tsx'
import { useBrowserExtensions } from './use-browser-extensions.ts'
import { useExtensionActions } from './use-extension-actions.ts'

/** Further extensions are listed in the menu. */
const MOST_BUTTONS = 4

/** The buttons of the active extensions, above a page. A menu lists those without a button. */
export function BrowserExtensionButtons({ targetId }: { targetId: BrowserTargetId }) {
  // Gives the menu's extensions an element to measure, since they have no button of their own.
  const row = useRef<HTMLDivElement>(null)
  const running = useBrowserExtensions().filter(({ enabled }) => enabled)
  // The filter has to come before the cut, or unpinned extensions would use up places. With Clock,
  // Maps, Notes, Passwords and Words pinned and Weather not, the first four get buttons.
  const buttons = running.filter(({ pinned }) => pinned).slice(0, MOST_BUTTONS)
  // Compares by identity, which works because both arrays hold the same objects from running. In
  // the example above, Weather and Words are left, so a pinned extension beyond the fourth can
  // still be reached.
  const others = running.filter((extension) => !buttons.includes(extension))
  const press = ({ id, name }: ListedExtension, button: Element) =>
    act(rpcClient.browserExtensions.press.call({ at: popupPlace(button), id, targetId }), `Couldn’t open ${name}`)
  return (
    <div className="flex flex-none items-center gap-0.5" ref={row}>
      {buttons.map((extension) => (
        <ContextMenu key={extension.id}>
          <ToolbarTooltip label={extension.name}>
            <ContextMenuTrigger asChild>
              <Button
                id={extension.id}
                onClick={({ currentTarget }) => press(extension, currentTarget)}
                size="icon"
                type="button"
                variant="ghost-toolbar"
              >
                <ExtensionIcon extension={extension} />
              </Button>
            </ContextMenuTrigger>
          </ToolbarTooltip>
          <ContextMenuContent className="min-w-48">
            <contextMenuComponents.Item onSelect={() => unpin(extension)}>
              <PinOff absoluteStrokeWidth size={16} strokeWidth={1.5} />
              Remove from this row
            </contextMenuComponents.Item>
            <contextMenuComponents.Separator />
            <ManageItems components={contextMenuComponents} />
          </ContextMenuContent>
        </ContextMenu>
      ))}
      <DropdownMenu>
        <ToolbarTooltip label="Extensions">
          <DropdownMenuTrigger asChild>
            <Button size="icon" type="button" variant="ghost-toolbar">
              <Puzzle />
            </Button>
          </DropdownMenuTrigger>
        </ToolbarTooltip>
        <DropdownMenuContent align="end" className="max-w-80 min-w-48">
          {others.map((extension) => (
            <DropdownMenuItem
              key={extension.id}
              // The popup opens where the menu was, at the end of the row.
              onSelect={() => row.current && press(extension, row.current)}
            >
              <ExtensionIcon extension={extension} />
              <span className="truncate">{extension.name}</span>
            </DropdownMenuItem>
          ))}
          {others.length > 0 && <DropdownMenuSeparator />}
          <ManageItems components={dropdownMenuComponents} />
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

/**
 * The extension stays enabled, so with the next list it moves from the row to the menu.
 */
const unpin = ({ id, name }: ListedExtension) =>
  act(rpcClient.browserExtensions.setPinned.call({ id, pinned: false }), `Couldn’t remove ${name}`)

const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** The last entries of every extensions menu. */
function ManageItems({ components: { Item } }: { components: MenuComponents }) {
  const { manage, openStore } = useExtensionActions()
  // Item comes from the caller because these entries appear in a context menu as well as in a
  // dropdown menu, and each kind has its own item component.
  return (
    <>
      <Item onSelect={manage}>
        <Puzzle {...MARK} />
        Manage extensions
      </Item>
      <Item onSelect={openStore}>
        <Store {...MARK} />
        Chrome Web Store
      </Item>
    </>
  )
}

/** The initial width of popups. They grow with their content. */
const POPUP_WIDTH = 360

/** Where on the screen a button's popup opens: below the button, aligned at the right edge. */
function popupPlace(button: Element): { x: number; y: number } {
  // These are measured from the top left corner of the page area, so the window's position and
  // frame still have to be added.
  const { bottom, right } = button.getBoundingClientRect()
  // The size of the window's frame, which the system draws.
  const frame = { left: (outerWidth - innerWidth) / 2, top: outerHeight - innerHeight }
  // With screenX 100, a frame 8 wide at the left and a button whose right edge is at 1000, x is
  // 100 + 8 + 1000 - 360 = 748. With the right edge at 200 the sum is -52, and x becomes 0. For y,
  // screenY 50, a frame of 40 at the top and a bottom edge at 36 give 126. The frame's width is
  // split evenly between left and right, while its whole height counts as the top.
  return { x: Math.round(Math.max(screenX + frame.left + right - POPUP_WIDTH, 0)), y: Math.round(screenY + frame.top + bottom) }
}
