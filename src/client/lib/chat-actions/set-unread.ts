import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { rpcClient } from '../../rpc/client.ts'
import { paintChatRow } from '../chat-list/chat-list-state.ts'

/** Marks a chat as the person wants to find it. One that is marked unread stays so until they come back to it. */
export async function setUnread(client: QueryClient, { id }: { id: ChatId }, unread: boolean): Promise<void> {
  const { markUnread, read } = rpcClient.workspace.chats
  const paint = paintChatRow(client, id, { unread, unreadByUser: unread })
  try {
    const { at } = await (unread ? markUnread : read).call({ id })
    paint.landed(at)
  } catch (cause) {
    paint.failed()
    toast.error(unread ? 'Couldn’t mark the chat as unread' : 'Couldn’t mark the chat as read', { cause })
  }
}
