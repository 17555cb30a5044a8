import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { useChildTask } from '../../../common/chats/tasks-query.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

/** Lets a task go on where the end of the app interrupted it. Draws nothing once it has, or if somebody else stopped it. */
export function GoOnWithTask({ chat, sessionId }: { chat: ChatId; sessionId: SessionId }) {
  const task = useChildTask(chat, sessionId)
  if (task?.stoppedBy !== 'app' || task.working) return null
  return (
    <Button onClick={({ detail: clicks }) => clicks < 2 && goOnWithTask(chat, sessionId)} size="sm" type="button">
      Go on
    </Button>
  )
}

/** Lets a task go on that failed or was interrupted. */
export function goOnWithTask(id: ChatId, sessionId: SessionId): void {
  const going = rpcClient.workspace.agent.goOnWithTask.call({ id, sessionId })
  going.catch((cause: unknown) => toast.error('The task couldn’t go on', { cause }))
}
