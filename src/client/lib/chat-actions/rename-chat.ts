import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { useInlineRename, type InlineRename } from '../../hooks/use-inline-rename.ts'
import { rpcClient } from '../../rpc/client.ts'
import { paintChatRow } from '../chat-list/chat-list-state.ts'

/** The title of a chat as a field. */
export function useChatRename(chat: Pick<ChatListRow, 'id' | 'title'> | undefined, beginsOpen?: boolean): InlineRename {
  const client = useQueryClient()
  const save = (title: string) => {
    if (chat) void renameChat(client, { id: chat.id, title })
  }
  return useInlineRename(chat?.title ?? '', save, beginsOpen)
}

/** Names a chat as the person typed it. The app does not name it by itself any more. */
export async function renameChat(client: QueryClient, input: { id: ChatId; title: string }): Promise<void> {
  const paint = paintChatRow(client, input.id, { title: input.title, titled: true, titleByApp: false })
  try {
    const { at } = await rpcClient.workspace.chats.rename.call(input)
    paint.landed(at)
  } catch (cause) {
    paint.failed()
    // The typed name is not lost with the request.
    const onClick = () => void renameChat(client, input)
    toast.error('Couldn’t rename the chat', { cause, description: `“${input.title}”`, action: { label: 'Try again', onClick } })
  }
}
