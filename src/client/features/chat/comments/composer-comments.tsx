import { useQuery } from '@tanstack/react-query'
import { Ellipsis } from 'lucide-react'
import { useContext } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../kit/ui/dropdown-menu.tsx'
import { WindowContext } from '../../../common/tabs/context.ts'
import { AskPills } from '../../../common/comments/comment-pills.tsx'
import { useComposerAsks, useStagedAskActions, type CommentDestination } from '../../../common/comments/staged-comments.ts'

/** The asks that will be sent with a composer's next message, shown above it. */
export function ComposerComments({ destination }: { destination: CommentDestination }) {
  const asks = useComposerAsks(destination)
  if (!asks.length) return null
  return (
    <div aria-label="Comments sent with the message" className="mb-2 flex items-end gap-1.5 px-1" data-slot="marked-asks" role="group">
      <div className="scroll-fade chip-rows -m-0.75 flex min-w-0 flex-wrap gap-1.5 p-0.75">
        <AskPills asks={asks} />
      </div>
      <MoveMenu askIds={asks.map(({ id }) => id)} destination={destination} />
    </div>
  )
}

const OFFERED_CHATS = 5

/** The menu that moves a composer's asks elsewhere. */
function MoveMenu({ askIds, destination }: { askIds: readonly string[]; destination: CommentDestination }) {
  const { moveTo, returnTo } = useStagedAskActions()
  const window = useContext(WindowContext)
  const here = destination.kind === 'chat' ? destination.chatId : undefined
  const { data: chats = [] } = useQuery({
    ...chatListOptions,
    select: (rows) =>
      rows
        .filter(({ archived, id, isBlank }) => !archived && !isBlank && id !== here)
        .toSorted((one, other) => other.updatedAt - one.updatedAt)
        .slice(0, OFFERED_CHATS)
        .map(({ id, title }) => ({ id, title })),
  })
  const takeTo = (chatId: ChatId) => {
    moveTo(askIds, { kind: 'chat', chatId })
    window?.openScreen(chatHref(chatId))
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton className="size-7 p-0" icon={Ellipsis} tooltip="Move comments" variant="ghost-toolbar" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" side="top">
        <DropdownMenuItem onSelect={() => returnTo(destination)}>Put back beside their files</DropdownMenuItem>
        {here !== undefined && window?.moveAsksToDraft && (
          <DropdownMenuItem onSelect={() => window.moveAsksToDraft?.(askIds)}>Move to a new chat</DropdownMenuItem>
        )}
        {window && chats.length > 0 && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuLabel>Move to</DropdownMenuLabel>
            {chats.map(({ id, title }) => (
              <DropdownMenuItem key={id} onSelect={() => takeTo(id)}>
                <span className="max-w-64 truncate">{title}</span>
              </DropdownMenuItem>
            ))}
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
