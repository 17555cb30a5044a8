import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { useOnTurnEnd } from '../../file-versions/use-file-versions.ts'

const { undoableReplies } = rpcClient.workspace.chats
const optionsOf = (id: ChatId) => undoableReplies.queryOptions({ input: { id } })

/** The replies whose changes of files can be taken back. One read for all of a chat's replies, which its transcript keeps current. */
export const useUndoableReplies = (id: ChatId) => useQuery({ ...optionsOf(id), staleTime: Infinity })

/** Drawn once with a chat: reads anew as the chat is opened, and whenever it comes to rest. */
export function UndoableRepliesRead({ chatId }: { chatId: ChatId }) {
  const client = useQueryClient()
  useQuery({ ...optionsOf(chatId), staleTime: 0 })
  useOnTurnEnd(chatId, () => void client.refetchQueries({ queryKey: optionsOf(chatId).queryKey }, { cancelRefetch: false }))
  return null
}
