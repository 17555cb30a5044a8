import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chatHref, INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { ChatView } from './chat-view.tsx'

/** An address that names a chat by one of its sessions becomes the chat's own. */
export function ChatOfSession({ sessionId }: { sessionId: SessionId }) {
  const { history } = useRouter()
  const { data } = useQuery(rpcClient.workspace.chats.ofSession.queryOptions({ input: { sessionId }, staleTime: Infinity }))
  useEffect(() => {
    if (data) history.replace(data.id ? chatHref(data.id) : INBOX_HREF)
  }, [data, history])
  return <ChatView />
}
