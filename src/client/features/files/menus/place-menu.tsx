/*
 * Draws the context menu of a place and builds the callbacks behind its rows. `placeMenuOf` turns
 * a path and its pinned state into a `PlaceMenuActions` object, which `PlaceMenu` takes as props
 * together with the name. Opening, asking and unpinning go through callbacks passed in, whereas
 * the menu itself copies the path and shows it in the file manager, using `hostPath`.
 */
import { AppWindow, Link, Pin, PinOff, SquareArrowOutUpRight, SquarePlus } from 'lucide-react'
import { folderHref } from '../../../../shared/screen-routes.ts'
import { osConventions } from '../../../../shared/os-conventions.ts'
import type { PlaceMenuActions } from '../../../common/files/folders/use-place-menu-props.ts'
import { copyPathLabel } from '../../../common/files/trail/folder-part-menu.tsx'
import { showInFileManager } from '../../../common/files/trail/show-in-folder.ts'
import { copyText } from '../../chat/tool-cards/tool-card/copy-text.ts'
import { ContextMenuContent, ContextMenuItem, ContextMenuSeparator } from '../../../kit/ui/context-menu.tsx'
import { contextMenuComponents } from '../../../kit/ui/menu-components.ts'
import type { WindowContextValue } from '../../../common/tabs/context.ts'
import { AskRow } from './folder-menu-items.tsx'

/**
 * With `absoluteStrokeWidth`, lucide scales the stroke against its 24-unit grid: 1.5 × 24 / 16 =
 * 2.25 units, which is drawn 1.5 pixels wide at size 16.
 */
const MARK = { absoluteStrokeWidth: true, size: 16, strokeWidth: 1.5 } as const

/** The context menu of a place on the computer. Must be inside a `ContextMenu`. */
export const PlaceMenu = ({ hostPath, name, onNewDraft, onOpenInNewTab, onOpenInNewWindow, pin }: PlaceMenuActions & { name: string }) => (
  <ContextMenuContent>
    <ContextMenuItem onClick={onOpenInNewTab}>
      <SquarePlus {...MARK} />
      Open in new tab
    </ContextMenuItem>
    <ContextMenuItem onClick={onOpenInNewWindow}>
      <AppWindow {...MARK} />
      Open in new window
    </ContextMenuItem>
    <ContextMenuSeparator />
    <AskRow menuComponents={contextMenuComponents} run={onNewDraft} />
    <ContextMenuItem onClick={() => void copyText(hostPath).catch(() => {})}>
      <Link {...MARK} />
      {copyPathLabel(name)}
    </ContextMenuItem>
    <ContextMenuItem onClick={() => showInFileManager(hostPath)}>
      <SquareArrowOutUpRight {...MARK} />
      {osConventions().showInFileManager}
    </ContextMenuItem>
    {pin && (
      <ContextMenuItem onClick={pin.onToggle}>
        {pin.isPinned ? <PinOff {...MARK} /> : <Pin {...MARK} />}
        {pin.isPinned ? 'Unpin' : 'Pin'}
      </ContextMenuItem>
    )}
  </ContextMenuContent>
)

type PlaceActions = Pick<WindowContextValue, 'askAbout'> & {
  openInNewTab: (href: string) => void
  openInNewWindow: (href: string) => void
  /**
   * Takes no pinned state, because `placeMenuOf` passes it on only for a pinned place.
   */
  unpin: (hostPath: string) => void
}

/** The actions of a place in the sidebar. Only pinned places can be removed. */
export function placeMenuOf(
  { hostPath, isPinned }: { hostPath: string; isPinned: boolean },
  { askAbout, openInNewTab, openInNewWindow, unpin }: PlaceActions,
): PlaceMenuActions {
  const href = folderHref(hostPath)
  // Optional keys are left out, since spreading `undefined` or `false` adds nothing. An unpinned
  // place therefore has no `pin`, and `PlaceMenu` draws no row for it. Where `pin` exists,
  // `isPinned` is true, so the row reads "Unpin".
  return {
    hostPath,
    ...(askAbout && { onNewDraft: () => askAbout([{ kind: 'folder', path: hostPath }]) }),
    onOpenInNewTab: () => openInNewTab(href),
    onOpenInNewWindow: () => openInNewWindow(href),
    ...(isPinned && { pin: { isPinned, onToggle: () => unpin(hostPath) } }),
  }
}
