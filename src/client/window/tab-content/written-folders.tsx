/*
 * Draws a toolbar button that opens a folder written to by a chat, with the folders coming from a
 * live query on the chat's id. With no folders it draws nothing, with one the button opens it
 * directly, and with several the same button becomes the trigger of a menu.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { FolderOpen } from 'lucide-react'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { skipToken } from '@tanstack/react-query'
import { Button } from '../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../kit/ui/dropdown-menu.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { useWindow } from '../../common/tabs/context.ts'

/**
 * Shared by all renders, so that the result keeps its identity while there is no data.
 */
const NONE: string[] = []

/** The folders with files that a chat has written, kept up to date. Empty without a chat. */
function useChatWrittenFolders(chat: ChatId | undefined): readonly string[] {
  // Without a chat the query doesn't run, its data stays undefined, and the caller gets the empty
  // list.
  const input = chat === undefined ? skipToken : { id: chat }
  return useQuery(liveOptions(rpcClient.workspace.chats.live.writtenFolders)({ input })).data ?? NONE
}

/** Opens the folder that the chat has written to. If there are several, shows a menu of them. */
export function WrittenFolders({ chat }: { chat: ChatId }) {
  const { openPath } = useWindow()
  const folders = useChatWrittenFolders(chat)
  // Also undefined while the first answer is pending, so the button appears only once a folder is
  // known.
  const [only] = folders
  if (only === undefined) return null
  // With several folders it has no click handler of its own, because the menu's trigger handles
  // the press.
  const button = (
    <Button onClick={folders.length === 1 ? () => openPath(only) : undefined} size="icon" type="button" variant="ghost-toolbar">
      <FolderOpen size={16} />
    </Button>
  )
  if (folders.length === 1) return <ToolbarTooltip label="Open the folder with what this chat made">{button}</ToolbarTooltip>
  return (
    <DropdownMenu>
      <ToolbarTooltip label="Folders with what this chat made">
        <DropdownMenuTrigger asChild>{button}</DropdownMenuTrigger>
      </ToolbarTooltip>
      <DropdownMenuContent align="end">
        {folders.map((folder) => (
          <DropdownMenuItem key={folder} onSelect={() => openPath(folder)}>
            <FolderOpen />
            <span className="truncate">{folder}</span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
