import { type ReactElement, useContext } from 'react'
import { useFileOpenControl } from '../../../../common/files/open/file-open-target.ts'
import { useVersionShown } from '../../versions/version-shown.ts'
import { FileTypeIcon } from '../../../../common/file-visuals/file-type-icon.tsx'
import { ConvertButton } from '../../open-elsewhere/convert-files.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import type { FileRef } from '../../../../common/files/file-ref.ts'
import { describeViewerError, ViewerErrorContext } from './viewer-errors.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../../../kit/ui/context-menu.tsx'
import { contextMenuComponents } from '../../../../kit/ui/menu-components.ts'

type FilePreviewFallbackProps = { file: Pick<FileRef, 'filename' | 'hostPath'> }

/** Stands in for a file that the window can't show: says what it is, and offers the program that can open it. */
export function FilePreviewFallback({ file }: FilePreviewFallbackProps) {
  const error = useContext(ViewerErrorContext)
  const { filename, hostPath } = file
  const version = useVersionShown()
  const { open, openLabel, showOpen, showOpenWithDropdown } = useFileOpenControl(file)
  return (
    <FilePreviewFallbackContextMenu file={file}>
      <div className="grid size-full place-items-center p-6" data-slot="file-fallback">
        <div className="flex max-w-80 min-w-0 flex-col items-center gap-3 text-center">
          <FileTypeIcon className="size-12" fileName={filename} />
          <div className="max-w-full min-w-0">
            <p className="font-medium wrap-anywhere">{filename}</p>
            {version && (
              <p className="text-sm text-soft-foreground">{[`Version ${version.number}`, version.line].filter(Boolean).join(' · ')}</p>
            )}
            <p className="text-sm text-muted-foreground">{describeViewerError(error)}</p>
          </div>
          <div className="flex flex-wrap justify-center gap-2 empty:hidden">
            {showOpen && (
              <Button onClick={open} size="sm" variant="outline">
                {openLabel}
              </Button>
            )}
            {showOpenWithDropdown && (
              <OpenWithDropdown file={file}>
                <Button size="sm" variant="outline">
                  Open with…
                </Button>
              </OpenWithDropdown>
            )}
            {!version && <ConvertButton hostPath={hostPath} />}
          </div>
        </div>
      </div>
    </FilePreviewFallbackContextMenu>
  )
}

const OpenWithDropdown = late(async () => (await import('../../open-elsewhere/open-with-dropdown.tsx')).OpenWithDropdown)
const FileActionsMenuItems = late(async () => (await import('../../open-elsewhere/file-actions-menu.tsx')).FileActionsMenuItems)

type MenuProps = FilePreviewFallbackProps & { children: ReactElement }

/** The context menu of the card, with the actions for its file. */
const FilePreviewFallbackContextMenu = ({ children, file: { filename, hostPath } }: MenuProps) => (
  <ContextMenu>
    <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
    <ContextMenuContent>
      <FileActionsMenuItems canCopy={false} file={{ filename, hostPath, url: '' }} menuComponents={contextMenuComponents} />
    </ContextMenuContent>
  </ContextMenu>
)
