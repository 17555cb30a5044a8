/*
 * Offers what can be done with one file, as a button that opens a menu and as bare rows that
 * another menu can take in. Nearly everything hangs on `hostPath`: with it come opening in an app,
 * copying and showing the file in its folder, without it a download, provided there is a url. The
 * button asks the same visibility rules as its rows, so it isn't drawn where its menu would be
 * empty.
 */
import { Copy, Download, Ellipsis } from 'lucide-react'
import type { ReactNode } from 'react'
import { ShowInFolderIcon } from './file-manager.tsx'
import { useFileOpenTarget } from '../../hooks/open-files/file-open-target.ts'
import { rpcClient } from '../../rpc/client.ts'
import { setFilesCut } from '../files-page/actions/files-cut.ts'
import { showInFileManager, showInFolderLabel } from '../folder-trail/show-in-folder.ts'
import { Button } from '../ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../ui/dropdown-menu.tsx'
import { dropdownMenuComponents, type MenuComponents } from '../ui/menu-components.ts'
import { toast } from '../ui/toast/index.ts'
import { downloadFile } from './download-file.ts'
import { OpenInAppMenuItems } from './open-in-app-menu-items.tsx'

/** A file to act on; `hostPath` where it lies on this computer. */
type ActedOnFile = { filename: string; url: string; hostPath?: string }

/** What can be done with a file: one that lies on this computer need not be saved there. */
const useFileActionVisibility = ({ hostPath, url }: ActedOnFile) => ({
  showCopy: hostPath !== undefined,
  showDownload: hostPath === undefined && url !== '',
  showReveal: hostPath !== undefined,
})

type FileActionsMenuProps = {
  file: ActedOnFile
  /** It stands in a bar, among other buttons. */
  isInBar?: boolean
  /** Rows of the place that shows the file, which come first. */
  children?: ReactNode
}

/** The button with a file's actions; nothing where there are none. */
export function FileActionsMenu({ children, file, isInBar = false }: FileActionsMenuProps) {
  const { showCopy, showDownload, showReveal } = useFileActionVisibility(file)
  // A file without a host path still goes through the hook, as undefined, because hooks have to
  // run in the same order on each render. For the same reason the early return stands below both
  // of them.
  const { showOpen } = useFileOpenTarget(file.hostPath === undefined ? undefined : { hostPath: file.hostPath })
  // With no `hostPath`, a `url` of '' and no `children`, the button stays only if `showOpen` is
  // true.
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
  /** Off where the window's own copying is at hand. */
  canCopy?: boolean
  file: ActedOnFile
  menuComponents: MenuComponents
}

/**
 * The rows are built from the `menuComponents` handed in, so the same ones can stand in different
 * kinds of menu.
 */
export function FileActionsMenuItems({ canCopy = true, file, menuComponents }: FileActionsMenuItemsProps) {
  const { Item, Separator } = menuComponents
  const { showDownload } = useFileActionVisibility(file)
  // The checks below test this constant instead of `showCopy` and `showReveal`, since that narrows
  // it to a string inside the click handlers too.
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

/**
 * The cut files are forgotten only once the copy has succeeded; a failed one leaves them as they
 * were and shows a toast.
 */
const copyFile = (hostPath: string) =>
  void rpcClient.files.copyToClipboard
    .call({ paths: [hostPath] })
    .then(() => setFilesCut([]))
    .catch((cause: unknown) => toast.error('Couldn’t copy that', { cause }))
