/*
 * Clears both unread flags on a chat's row before the request goes out; a failure ends in a notice
 * and is not rethrown.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { rpcClient } from '../../rpc/client.ts'
import { paintChatRow } from '../chat-list/chat-list-state.ts'

export async function markChatRead(client: QueryClient, input: { id: ChatId }): Promise<void> {
  const paint = paintChatRow(client, input.id, { unread: false, unreadByUser: false })
  try {
    const { at } = await rpcClient.workspace.chats.read.call(input)
    // Without a position in the answer, this drops the paint at once.
    paint.landed(at)
  } catch (cause) {
    paint.failed()
    toast.error('Couldn’t mark the chat as read', { cause })
  }
}
