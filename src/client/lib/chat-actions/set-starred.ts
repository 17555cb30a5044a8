/*
 * Paints a chat's star on or off before the request is sent, then holds or withdraws that paint by
 * the outcome.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { rpcClient } from '../../rpc/client.ts'
import { paintChatRow } from '../chat-list/chat-list-state.ts'

export async function setStarred(client: QueryClient, { id }: { id: ChatId }, starred: boolean): Promise<void> {
  const paint = paintChatRow(client, id, { starred })
  try {
    const { at } = await rpcClient.workspace.chats.setStarred.call({ id, starred })
    paint.landed(at)
  } catch (cause) {
    // Only this call's paint goes, so a newer click on the same star still shows.
    paint.failed()
    toast.error(starred ? 'Couldn’t star the chat' : 'Couldn’t take the star off the chat', { cause })
  }
}
