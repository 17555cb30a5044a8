import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { changeChat } from './change-chat.ts'

/** Marks a chat as read or unread. One that is marked unread stays so until the person comes back to it. */
export function setUnread(client: QueryClient, { id }: { id: ChatId }, unread: boolean): Promise<boolean> {
  const { markUnread, read } = rpcClient.workspace.chats
  return changeChat(client, {
    id,
    shows: { unread, unreadByUser: unread },
    request: () => (unread ? markUnread : read).call({ id }),
    failed: unread ? 'Couldn’t mark the chat as unread' : 'Couldn’t mark the chat as read',
  })
}
