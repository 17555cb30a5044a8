import { queryOptions, skipToken } from '@tanstack/react-query'
import { rpcClient } from '../base/rpc/client.ts'
import { CHAT_LIST_KEY, HAS_MORE_CHATS_KEY } from './chat-list-state.ts'
import { followChatList } from './follow-chat-list.ts'
import { shareChatList } from './share-chat-list.ts'

/** The window's live chat list. All readers must use exactly these options, and may only add a `select`, so that they share one stream. */
export const chatListOptions = queryOptions({
  queryKey: CHAT_LIST_KEY,
  queryFn: ({ client, signal }) =>
    followChatList(client, (wanted) => rpcClient.workspace.chats.live.rows.call(undefined, { signal: wanted }), signal),
  structuralSharing: shareChatList,
  gcTime: Infinity,
  networkMode: 'always',
  refetchOnReconnect: false,
  refetchOnWindowFocus: false,
  retry: false,
})

/** Whether there are chats that the list doesn't contain yet. */
export const hasMoreChatsOptions = queryOptions<boolean>({
  queryKey: HAS_MORE_CHATS_KEY,
  queryFn: skipToken,
  gcTime: Infinity,
  staleTime: Infinity,
})
