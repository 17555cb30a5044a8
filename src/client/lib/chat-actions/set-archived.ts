import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { rpcClient } from '../../rpc/client.ts'
import { chatListOptions } from '../chat-list/chat-list-options.ts'
import { changeChat, nameInNotice } from './change-chat.ts'

/** Puts a chat away, or back into the inbox. The notice offers the way back; the row has left its list by then. */
export async function setArchived(client: QueryClient, input: { id: ChatId }, archived: boolean): Promise<void> {
  const { archive, unarchive } = rpcClient.workspace.chats
  const isDone = await changeChat(client, {
    id: input.id,
    shows: { archived },
    request: () => (archived ? archive : unarchive).call(input),
    failed: archived ? 'Couldn’t archive the chat' : 'Couldn’t move the chat to the inbox',
  })
  if (!isDone) return
  const chat = client.getQueryData(chatListOptions.queryKey)?.find(({ id }) => id === input.id)
  toast(archived ? 'Archived' : 'Moved to Inbox', {
    // Who puts several chats away sees which one comes back.
    description: chat && nameInNotice(chat.title),
    action: { label: 'Undo', onClick: () => void setArchived(client, input, !archived) },
  })
}
