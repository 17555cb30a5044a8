/*
 * Describes a chat's actions as plain data and draws them either as icon buttons or as entries
 * near the end of a menu. The basic archive action only changes the chat. For a row in the list it
 * is wrapped so that the list is told too, and an action for popping out may come before it. The
 * menu takes finished actions from its caller, so the caller decides whether a list hears of them,
 * while its other entries act on the chat directly.
 */
import type { QueryClient } from '@tanstack/react-query'
import { tesselwickAddress } from '@tesselwick/shared/app-links.ts'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import {
  Archive,
  ArrowRightLeft,
  Braces,
  FileDown,
  Inbox,
  Link,
  Mail,
  MailOpen,
  PenLine,
  PictureInPicture2,
  Star,
  Trash2,
  StarOff,
} from 'lucide-react'
import type { ReactNode, RefObject } from 'react'
import { useDeveloperMode } from '../../../../common/base/use-developer-mode.ts'
import { copying, writePath } from '../../../../common/chats/copying.ts'
import { setArchived } from '../../../../common/chats/set-archived.ts'
import { setStarred } from '../../../../common/chats/set-starred.ts'
import { setUnread } from '../../../../common/chats/set-unread.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import type { MenuComponents } from '../../../../kit/ui/menu-components.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../../kit/ui/tooltip.tsx'
import { ProjectMenu } from '../../projects/late-projects.ts'
import { askToDeleteChat } from '../delete-chat/delete-chat-modal.ts'
import type { ListHandlers } from './chat-row.tsx'
import { exportChat, exportFullRecord } from './export-chat.ts'

type RowAction = { id: string; icon: ReactNode; label: string; run: () => void }

/** The actions that a chat's row offers as buttons. */
export const rowActionsOf = (client: QueryClient, { archived, id }: Pick<ChatListRow, 'archived' | 'id'>): RowAction[] => [
  {
    id: 'archive',
    icon: archived ? <Inbox /> : <Archive />,
    label: archived ? 'Move to Inbox' : 'Archive',
    // The new state is fixed when the actions are built, so it agrees with the icon and the label:
    // an archived chat offers "Move to Inbox" and is set to false. Running the same action twice
    // asks for the same state again instead of switching back.
    run: () => void setArchived(client, { id }, !archived),
  },
]

type Listed = { canPopOut: boolean; chat: ChatListRow; client: QueryClient; handlers: RefObject<ListHandlers> }

/** The actions for a chat in the list. They notify the list of changes that concern it. */
export function listedActionsOf({ canPopOut, chat, client, handlers }: Listed): RowAction[] {
  const own = rowActionsOf(client, chat).map((action) => {
    // Match by id, so that an action added to the shared ones passes through unchanged until it
    // gets a case here.
    if (action.id !== 'archive') return action
    const run = () => {
      // The change isn't awaited. The list is told right after it starts, and gets the chat as it
      // was when these actions were built.
      action.run()
      // Read the ref only at the click, so that the newest handler runs even if the row hasn't
      // rendered since it changed.
      handlers.current.onArchived(chat)
    }
    return { ...action, run }
  })
  if (!canPopOut) return own
  // Popping out comes first, which leaves the archive button at the same right-hand end with or
  // without it. The handler is optional, and without one the click does nothing.
  return [{ id: 'popOut', icon: <PictureInPicture2 />, label: 'Pop out', run: () => handlers.current.onPopOut?.(chat) }, ...own]
}

export const RowControl = ({ action, tabIndex }: { action: RowAction; tabIndex: number }) => (
  <Tooltip disableHoverableContent>
    <TooltipTrigger asChild>
      <button
        aria-label={action.label}
        className="grid size-6 place-items-center rounded-sm text-muted-foreground hover:bg-accent hover:text-foreground [&_svg]:size-4"
        onClick={({ currentTarget }) => {
          // Give up the focus first. A row keeps its controls after the pointer leaves for as long
          // as the focus is inside it, so a clicked button would hold them there.
          currentTarget.blur()
          action.run()
        }}
        tabIndex={tabIndex}
        type="button"
      >
        {action.icon}
      </button>
    </TooltipTrigger>
    <TooltipContent side="bottom">{action.label}</TooltipContent>
  </Tooltip>
)

type ChatMenuItemsProps = {
  /**
   * These come after the separator and before Delete. Their `run` is called as it is, so any
   * notice to a list must already be part of it.
   */
  actions: readonly RowAction[]
  chat: ChatListRow
  client: QueryClient
  /**
   * The caller supplies the item and the separator, so the same entries fit whichever kind of menu
   * surrounds them.
   */
  menu: MenuComponents
  onRename: () => void
}

/** The entries of a chat's menu, used at its row and at its name. */
export const ChatMenuItems = ({ actions, chat, client, menu, onRename }: ChatMenuItemsProps) => {
  const { Item, Separator } = menu
  const isDeveloper = useDeveloperMode()
  // The star and unread entries ask for the opposite of what this render shows, so label and
  // effect agree: an unread chat offers "Mark as read" and is set to false.
  return (
    <>
      <Item onSelect={onRename}>
        <PenLine />
        Rename…
      </Item>
      <ProjectMenu chat={chat} menu={menu} />
      <Item onSelect={() => void setStarred(client, chat, !chat.starred)}>
        {chat.starred ? <StarOff /> : <Star />}
        {chat.starred ? 'Remove star' : 'Star'}
      </Item>
      <Item onSelect={() => void setUnread(client, chat, !chat.unread)}>
        {chat.unread ? <MailOpen /> : <Mail />}
        {chat.unread ? 'Mark as read' : 'Mark as unread'}
      </Item>
      <Item
        onSelect={() =>
          void copying({
            copy: () => navigator.clipboard.writeText(tesselwickAddress('chat', chat.id)),
            done: 'Copied the link',
            failed: 'Couldn’t copy the link',
          })
        }
      >
        <Link />
        Copy link
      </Item>
      <Item
        onSelect={() =>
          void copying({
            // `writePath` gets a function, not a result, so the request starts only when it calls
            // that function.
            copy: () => writePath(() => rpcClient.workspace.chats.handOff.call({ id: chat.id })),
            done: 'Copied. Paste it into a chat with the other agent.',
            failed: 'Couldn’t copy the chat',
          })
        }
      >
        <ArrowRightLeft />
        Copy for another AI app
      </Item>
      {isDeveloper && (
        <Item
          onSelect={() =>
            void copying({
              // This is the same request as for the other AI app, and only `forDeveloper` tells
              // them apart.
              copy: () => writePath(() => rpcClient.workspace.chats.handOff.call({ forDeveloper: true, id: chat.id })),
              done: 'Copied the details',
              failed: 'Couldn’t copy the details',
            })
          }
          variant="developer"
        >
          <Braces />
          Copy details
        </Item>
      )}
      <Item onSelect={() => void exportChat(chat.id)}>
        <FileDown />
        Export as Markdown…
      </Item>
      {isDeveloper && (
        <Item onSelect={() => void exportFullRecord({ id: chat.id })} variant="developer">
          <FileDown />
          Export full record…
        </Item>
      )}
      <Separator />
      {actions.map(({ icon, id, label, run }) => (
        <Item key={id} onSelect={run}>
          {icon}
          {label}
        </Item>
      ))}
      <Item onSelect={() => askToDeleteChat(chat)} variant="destructive">
        <Trash2 />
        Delete…
      </Item>
    </>
  )
}
