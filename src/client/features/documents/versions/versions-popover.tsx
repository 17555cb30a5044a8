/*
 * Shows the kept versions of a file in a popover and opens the one that is picked. The button
 * loads the history and hands it to the popover, which shares it between the list and the hook
 * that opens a version. A pick comes back from the list with its version, closes the popover and
 * goes on to that hook.
 */
import { History } from 'lucide-react'
import { useState, type ReactElement } from 'react'
import { WIDE_ROW_ONLY } from '../../../common/tabs/row-slots.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { useFileVersions, useOpenVersion, type FileVersionHistory, type OnOpenVersion } from './use-file-versions.ts'
import { VersionsList } from './versions-list.tsx'

type VersionsPopoverProps = {
  chatId: ChatId
  /** The button that opens the popover. */
  children: ReactElement
  history: FileVersionHistory
  onOpen: OnOpenVersion
  path: string
}

export function VersionsPopover({ chatId, children, history, onOpen, path }: VersionsPopoverProps) {
  // Held here rather than inside the popover, because a pick in the list has to close it too.
  const [isOpen, setOpen] = useState(false)
  const open = useOpenVersion(chatId, history, onOpen)
  return (
    <Popover onOpenChange={setOpen} open={isOpen}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent align="end" aria-label="Versions" className="flex w-72 flex-col p-0" maxHeight="24rem">
        <VersionsList
          history={history}
          onPick={(version) => {
            setOpen(false)
            open(version)
          }}
          path={path}
        />
      </PopoverContent>
    </Popover>
  )
}

type FileVersionsButtonProps = Pick<VersionsPopoverProps, 'chatId' | 'onOpen' | 'path'>

/** Opens the versions of the file in a pane. Renders nothing if the chat has kept none. */
export function FileVersionsButton({ chatId, onOpen, path }: FileVersionsButtonProps) {
  const { data: history } = useFileVersions(chatId, path)
  // A history that hasn't loaded yet counts as none, so the button shows up only once there is
  // something to list.
  if (!history) return null
  return (
    <VersionsPopover chatId={chatId} history={history} onOpen={onOpen} path={path}>
      <Button aria-label="Versions" className={WIDE_ROW_ONLY} size="icon" title="Versions" type="button" variant="ghost-toolbar">
        <History absoluteStrokeWidth size={16} strokeWidth={1.5} />
      </Button>
    </VersionsPopover>
  )
}
