import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { Square } from 'lucide-react'
import { useState } from 'react'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

type StopTasksProps = { chatId: ChatId; /** Without it, the button stops the chat and all its tasks. */ sessionId?: SessionId }

/**
 * Stops a task and its background processes, or all tasks of a chat. The button stays disabled after a click, and the parent removes it once
 * nothing is left to stop.
 */
export function StopTasks({ chatId, sessionId }: StopTasksProps) {
  const [isStopping, setStopping] = useState(false)
  const stop = async () => {
    setStopping(true)
    try {
      await rpcClient.workspace.agent.stop.call({ id: chatId, ...(sessionId && { sessionId }) })
    } catch (cause) {
      setStopping(false)
      toast.error(sessionId ? 'Couldn’t stop the task' : 'Couldn’t stop all tasks', { description: 'Some work may still go on.', cause })
    }
  }
  return (
    <Button className="-mr-3" disabled={isStopping} onClick={() => void stop()} size="sm" type="button" variant="ghost">
      <Square absoluteStrokeWidth aria-hidden className="fill-current" size={12} strokeWidth={1.5} />
      {sessionId ? 'Stop this task' : 'Stop all'}
    </Button>
  )
}
