/*
 * Looks for the chat in the cached chat list first and asks the workspace over RPC only when no
 * row matches, so a caller gets either a plain `true` or a promise.
 */
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { Screen } from '../../../../shared/screen-routes.ts'
import { CHAT_LIST_KEY } from '../../../lib/chat-list/chat-list-state.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { sharedQueryClient } from '../../../rpc/query-client.ts'

/** Whether the chat that a screen shows exists; told at once where the window lists it. */
export function hasChat(screen: Extract<Screen, { kind: 'chat' | 'chatOfSession' }>): boolean | Promise<boolean> {
  // An unfilled cache reads as an empty list, so a miss here proves nothing and the call decides.
  // A plain `false` is never returned.
  const listed = sharedQueryClient.getQueryData<readonly ChatListRow[]>(CHAT_LIST_KEY) ?? []
  const { chats } = rpcClient.workspace
  if (screen.kind === 'chat')
    return (
      listed.some(({ id }) => id === screen.chat) ||
      chats.session.call({ id: screen.chat }).then(({ sessionId }) => sessionId !== undefined)
    )
  return (
    listed.some(({ sessionId }) => sessionId === screen.session) ||
    chats.ofSession.call({ sessionId: screen.session }).then(({ id }) => id !== undefined)
  )
}
