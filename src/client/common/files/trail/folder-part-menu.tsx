import { osConventions } from '../../../../shared/os-conventions.ts'
import { copyFolderPath } from '../../chats/copying.ts'
import { ContextMenuContent, ContextMenuItem, ContextMenuSeparator } from '../../../kit/ui/context-menu.tsx'
import { showInFileManager, showInFolderLabel, useOpenInFiles } from './show-in-folder.ts'

/** The context menu of a folder in a path. Must be inside a `ContextMenu`. */
export function FolderPartMenu({ hostPath, name }: { hostPath: string; name: string }) {
  const openInFiles = useOpenInFiles()
  return (
    <ContextMenuContent>
      <ContextMenuItem onClick={() => (openInFiles ?? showInFileManager)(hostPath)}>
        {showInFolderLabel('folder', openInFiles !== undefined)}
      </ContextMenuItem>
      {openInFiles && <ContextMenuItem onClick={() => showInFileManager(hostPath)}>{osConventions().showInFileManager}</ContextMenuItem>}
      <ContextMenuSeparator />
      <ContextMenuItem onClick={() => void copyFolderPath(hostPath)}>{copyPathLabel(name)}</ContextMenuItem>
    </ContextMenuContent>
  )
}

/** Includes the folder's name, because a shortened part of the trail shows only an icon. */
export const copyPathLabel = (name: string): string => `Copy path of “${name}”`
