import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'

const NONE: never[] = []

/** What is missing of a chat, and on which computer each part was written. */
export function useLackingParts(chatId: ChatId) {
  return useQuery(liveOptions(rpcClient.workspace.chats.live.lacking)({ input: { id: chatId } })).data ?? NONE
}
