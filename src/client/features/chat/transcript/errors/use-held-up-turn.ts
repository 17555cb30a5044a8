import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { liveOptions, rpcClient } from '../../../../common/base/rpc/client.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'

/** Whether the turn of this failed reply waits for the connection or is running again, and how to leave it as it is. */
export function useHeldUpTurn(chatId: string | undefined, reply: string) {
  const id = chatId as ChatId
  const { data } = useQuery({ ...liveOptions(rpcClient.workspace.agent.live.status)({ input: { id } }), enabled: chatId !== undefined })
  return {
    state: data?.heldUp?.reply === reply ? data.heldUp.state : undefined,
    leave: () => {
      rpcClient.workspace.agent.leaveHeldUp.call({ id }).catch((cause: unknown) => toast.error('Couldn’t change that', { cause }))
    },
  }
}
