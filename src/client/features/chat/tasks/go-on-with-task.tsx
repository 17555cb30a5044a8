import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { useChildTask } from '../../../common/chats/tasks-query.ts'
import { useLiveChat } from '../../../common/files/use-host-paths.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

/** Lets a task go on where the end of the app interrupted it. Draws nothing once it has, or if somebody else stopped it. */
export function GoOnWithTask({ sessionId }: { sessionId: SessionId }) {
  const chat = ChatIdSchema.safeParse(useLiveChat()).data
  const task = useChildTask(chat, sessionId)
  if (!chat || task?.stoppedBy !== 'app' || task.working) return null
  const goOn = () =>
    rpcClient.workspace.agent.goOnWithTask
      .call({ id: chat, sessionId })
      .catch((cause: unknown) => toast.error('The task couldn’t go on', { cause }))
  return (
    <Button onClick={({ detail: clicks }) => clicks < 2 && void goOn()} size="sm" type="button">
      Go on
    </Button>
  )
}
