import { useQuery } from '@tanstack/react-query'
import type { DrawnAsk, PermissionAsk, QuestionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'

const NONE: readonly DrawnAsk[] = []

/** The asks that a chat is waiting on, oldest first. */
export function useOpenAsks(chatId: ChatId): readonly DrawnAsk[] {
  const { data = NONE } = useQuery(liveOptions(rpcClient.workspace.asks.live.open)({ input: { id: chatId } }))
  return data
}

export const isPermission = (ask: DrawnAsk): ask is PermissionAsk => ask.kind !== 'question' && ask.kind !== 'sign-in'

/** A question stays open until its computer has received the answer. For the person, it is done once they have answered. */
export const isOpenQuestion = (ask: DrawnAsk): ask is QuestionAsk => ask.kind === 'question' && !ask.answered
