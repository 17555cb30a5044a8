import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { rpcClient } from '../../rpc/client.ts'
import { paintChatRow } from '../chat-list/chat-list-state.ts'

/** Puts a chat away, or back into the inbox. The notice offers the way back; the row has left its list by then. */
export async function setArchived(client: QueryClient, input: { id: ChatId }, archived: boolean): Promise<void> {
  const { archive, unarchive } = rpcClient.workspace.chats
  const paint = paintChatRow(client, input.id, { archived })
  try {
    const { at } = await (archived ? archive : unarchive).call(input)
    paint.landed(at)
  } catch (cause) {
    paint.failed()
    toast.error(archived ? 'Couldn’t archive the chat' : 'Couldn’t move the chat to the inbox', { cause })
    return
  }
  toast(archived ? 'Archived' : 'Moved to Inbox', {
    action: { label: 'Undo', onClick: () => void setArchived(client, input, !archived) },
  })
}
