import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { Square } from 'lucide-react'
import { useState } from 'react'
import { rpcClient } from '../../rpc/client.ts'
import { Button } from '../ui/button.tsx'
import { toast } from '../ui/toast/index.ts'

/** Ends a task, with what it left running. Once pressed it rests: whoever draws it takes it away when nothing is left to stop. */
export function StopTask({ chatId, sessionId }: { chatId: ChatId; sessionId: SessionId }) {
  const [isStopping, setStopping] = useState(false)
  const stop = async () => {
    setStopping(true)
    try {
      await rpcClient.workspace.agent.stop.call({ id: chatId, sessionId })
    } catch (cause) {
      setStopping(false)
      toast.error('Couldn’t stop the task', { description: 'It may still be at work.', cause })
    }
  }
  return (
    <Button className="-mr-3" disabled={isStopping} onClick={() => void stop()} size="sm" type="button" variant="ghost">
      <Square absoluteStrokeWidth aria-hidden className="fill-current" size={12} strokeWidth={1.5} />
      Stop this task
    </Button>
  )
}
