import type { ReactElement } from 'react'
import { late } from '../../late.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../ui/context-menu.tsx'
import { contextMenuComponents } from '../../ui/menu-components.ts'

const FileActionsMenuItems = late(async () => (await import('../../open-elsewhere/file-actions-menu.tsx')).FileActionsMenuItems)

type MenuProps = { children: ReactElement; file: { filename: string; hostPath?: string } }

/** A right click on the card of a file that is not shown offers what can be done with the file. */
export const FilePreviewFallbackContextMenu = ({ children, file: { filename, hostPath } }: MenuProps) =>
  hostPath === undefined ? (
    children
  ) : (
    <ContextMenu>
      <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
      <ContextMenuContent>
        <FileActionsMenuItems canCopy={false} file={{ filename, hostPath, url: '' }} menuComponents={contextMenuComponents} />
      </ContextMenuContent>
    </ContextMenu>
  )
