import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useRef, useState } from 'react'
import { toast } from '../../kit/ui/toast/index.ts'
import { useInlineRename, type InlineRename } from '../../kit/hooks/use-inline-rename.ts'
import { rpcClient } from '../base/rpc/client.ts'
import { paintChatRow } from './chat-list-state.ts'
import { changeChat, nameInNotice } from './change-chat.ts'

type ChatRename = InlineRename & {
  isSuggesting: boolean
  /** Gives the chat a new name, based on its content. */
  suggest: () => Promise<void>
}

/** The state of a chat's title while it is edited. */
export function useChatRename(
  chat: Pick<ChatListRow, 'id' | 'title'> | undefined,
  options?: Parameters<typeof useInlineRename>[2],
): ChatRename {
  const client = useQueryClient()
  const [isSuggesting, setSuggesting] = useState(false)
  /** The person hasn't touched the field since the name was requested. */
  const isWaiting = useRef(false)
  const save = (title: string) => {
    if (chat) void renameChat(client, { id: chat.id, title })
  }
  const rename = useInlineRename(chat?.title ?? '', save, options)
  const acting =
    <Given extends unknown[]>(act: (...given: Given) => void) =>
    (...given: Given) => {
      isWaiting.current = false
      act(...given)
    }
  const suggest = async () => {
    if (!chat || isSuggesting) return
    isWaiting.current = true
    setSuggesting(true)
    const isNamed = await suggestName(client, chat)
    setSuggesting(false)
    // If the person has typed meanwhile, keep the field open: that is their own name for the chat.
    if (isNamed && isWaiting.current) rename.cancel()
  }
  const { cancel, change, submit } = rename
  return { ...rename, cancel: acting(cancel), change: acting(change), isSuggesting, submit: acting(submit), suggest }
}

/** Returns false if the request failed. The field then stays open for another try. */
async function suggestName(client: QueryClient, { id, title: before }: Pick<ChatListRow, 'id' | 'title'>): Promise<boolean> {
  try {
    const { listed, title } = await rpcClient.workspace.chats.retitle.call({ id })
    if (!title) toast('Nothing to name it from yet')
    else if (title === before) toast('The name still fits')
    else paintChatRow(client, id, { title }).landed(listed)
    return true
  } catch (cause) {
    toast.error('Couldn’t find a name for the chat', { cause })
    return false
  }
}

/** Gives a chat the name that the person typed. From then on, the app doesn't rename it. */
const renameChat = (client: QueryClient, { id, title }: { id: ChatId; title: string }): Promise<boolean> =>
  changeChat(client, {
    id,
    shows: { title, titled: true, titleByApp: false },
    request: () => rpcClient.workspace.chats.rename.call({ id, title }),
    failed: 'Couldn’t rename the chat',
    // If the request fails, the notice keeps the typed name.
    wayOut: {
      description: `“${nameInNotice(title)}”`,
      action: { label: 'Try again', onClick: () => void renameChat(client, { id, title }) },
    },
  })
