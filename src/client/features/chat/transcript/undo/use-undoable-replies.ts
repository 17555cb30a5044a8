import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { countedThings, filesGoingBack } from './files-going-back.ts'
import { useOnTurnEnd } from '../../../documents/versions/use-file-versions.ts'

const { undoableReplies } = rpcClient.workspace.chats
const optionsOf = (id: ChatId) => undoableReplies.queryOptions({ input: { id } })

/** The replies whose file changes can be undone. All replies of a chat share one request, which the transcript keeps up to date. */
export const useUndoableReplies = (id: ChatId) => useQuery({ ...optionsOf(id), staleTime: Infinity })

/** What replies have changed, as the button that undoes it counts it: "4 files". Undefined if that isn't known. */
export function useChangedThings(chatId: string | undefined, replies: readonly { id: string }[]): string | undefined {
  const { data = [] } = useQuery({ ...optionsOf(chatId as ChatId), enabled: false })
  const own = data.filter(({ messageId }) => replies.some(({ id }) => id === messageId))
  const { back } = filesGoingBack(own.toReversed())
  return back.length ? countedThings(back) : undefined
}

/** Mounted once per chat. Refreshes the list when the chat is opened, and whenever the agent stops working. */
export function UndoableRepliesRead({ chatId }: { chatId: ChatId }) {
  const client = useQueryClient()
  useQuery({ ...optionsOf(chatId), staleTime: 0 })
  useOnTurnEnd(chatId, () => void client.refetchQueries({ queryKey: optionsOf(chatId).queryKey }, { cancelRefetch: false }))
  return null
}
