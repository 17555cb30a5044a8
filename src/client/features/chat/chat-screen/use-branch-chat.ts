import { useQueryClient } from '@tanstack/react-query'
import { useContext } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chatHref } from '../../../../shared/screen-routes.ts'
import { chatListed } from '../../../common/chats/chat-list-state.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { WindowContext } from '../../../common/tabs/context.ts'

/**
 * Returns a function that copies the chat up to a reply into a new chat, and opens that one. Undefined where no other chat can be opened.
 */
export function useBranchChat(chatId: ChatId): ((messageId: string) => Promise<void>) | undefined {
  const client = useQueryClient()
  const window = useContext(WindowContext)
  if (!window) return undefined
  return async (messageId) => {
    const { at, id } = await rpcClient.workspace.chats.branch.call({ id: chatId, messageId: messageId as MessageId })
    await chatListed(client, at)
    window.openScreen(chatHref(id))
  }
}
