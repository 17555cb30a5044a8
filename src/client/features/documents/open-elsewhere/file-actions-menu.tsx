import { Copy, Download, Ellipsis } from 'lucide-react'
import type { ReactNode } from 'react'
import { ShowInFolderIcon } from './file-manager.tsx'
import { useFileOpenTarget } from '../../../common/files/open/file-open-target.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { setFilesCut } from '../../../common/files/files-cut.ts'
import { showInFileManager, showInFolderLabel } from '../../../common/files/trail/show-in-folder.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../kit/ui/dropdown-menu.tsx'
import { dropdownMenuComponents, type MenuComponents } from '../../../kit/ui/menu-components.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { downloadFile } from './download-file.ts'
import { OpenInAppMenuItems } from './open-in-app-menu-items.tsx'

/** The file that the actions apply to. `hostPath` is set if it is on this computer. */
type ActedOnFile = { filename: string; url: string; hostPath?: string }

/** Which actions a file has. A file that is already on this computer can't be saved there again. */
const useFileActionVisibility = ({ hostPath, url }: ActedOnFile) => ({
  showCopy: hostPath !== undefined,
  showDownload: hostPath === undefined && url !== '',
  showReveal: hostPath !== undefined,
})

type FileActionsMenuProps = {
  file: ActedOnFile
  /** Whether the button is in a bar with others. */
  isInBar?: boolean
  /** Additional items of the surrounding view, shown first. */
  children?: ReactNode
}

/** The button for a file's actions. Renders nothing if there are none. */
export function FileActionsMenu({ children, file, isInBar = false }: FileActionsMenuProps) {
  const { showCopy, showDownload, showReveal } = useFileActionVisibility(file)
  const { showOpen } = useFileOpenTarget(file.hostPath === undefined ? undefined : { hostPath: file.hostPath })
  if (!showCopy && !showDownload && !showReveal && !showOpen && !children) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          aria-label={`Actions for ${file.filename}`}
          size={isInBar ? 'icon' : 'icon-sm'}
          type="button"
          variant={isInBar ? 'ghost-toolbar' : 'ghost'}
        >
          <Ellipsis size={16} strokeWidth={2} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {children}
        <FileActionsMenuItems file={file} menuComponents={dropdownMenuComponents} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

type FileActionsMenuItemsProps = {
  /** Set to false if the window already offers a way to copy. */
  canCopy?: boolean
  file: ActedOnFile
  menuComponents: MenuComponents
}

export function FileActionsMenuItems({ canCopy = true, file, menuComponents }: FileActionsMenuItemsProps) {
  const { Item, Separator } = menuComponents
  const { showDownload } = useFileActionVisibility(file)
  const { hostPath } = file
  return (
    <>
      {hostPath !== undefined && (
        <>
          <OpenInAppMenuItems defaultRow menuComponents={menuComponents} target={{ hostPath }} />
          <Separator />
        </>
      )}
      {canCopy && hostPath !== undefined && (
        <Item onClick={() => copyFile(hostPath)}>
          <Copy size={16} />
          Copy
        </Item>
      )}
      {showDownload && (
        <Item onClick={() => void downloadFile(file).catch(() => {})}>
          <Download size={16} />
          Download
        </Item>
      )}
      {hostPath !== undefined && (
        <Item onClick={() => showInFileManager(hostPath)}>
          <ShowInFolderIcon className="size-4" kind="file" />
          {showInFolderLabel('file', false)}
        </Item>
      )}
    </>
  )
}

const copyFile = (hostPath: string) =>
  void rpcClient.files.copyToClipboard
    .call({ paths: [hostPath] })
    .then(() => setFilesCut([]))
    .catch((cause: unknown) => toast.error('Couldn’t copy that', { cause }))
