/*
 * Stars or unstars a chat through `changeChat`, giving it the same flag for the row to show and
 * for the request, and passes its boolean result on.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { changeChat } from './change-chat.ts'

export const setStarred = (client: QueryClient, { id }: { id: ChatId }, starred: boolean): Promise<boolean> =>
  changeChat(client, {
    id,
    shows: { starred },
    request: () => rpcClient.workspace.chats.setStarred.call({ id, starred }),
    failed: starred ? 'Couldn’t star the chat' : 'Couldn’t unstar the chat',
  })
