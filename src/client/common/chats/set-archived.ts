import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { chatListOptions } from './chat-list-options.ts'
import { changeChat, nameInNotice } from './change-chat.ts'

/** Archives a chat, or moves it back to the inbox. The row disappears from its list, so the notice offers to undo this. */
export async function setArchived(client: QueryClient, input: { id: ChatId }, archived: boolean, isOfUndo = false): Promise<void> {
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
    // After archiving several chats, the person can see which one each notice would bring back.
    description: chat && nameInNotice(chat.title),
    action: { label: 'Undo', isOfUndo, onClick: () => void setArchived(client, input, !archived, !isOfUndo) },
  })
}
