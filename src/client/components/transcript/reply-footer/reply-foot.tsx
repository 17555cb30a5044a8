import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { cn } from '../../../lib/cn.ts'
import { AssistantMessagesFooter } from './assistant-messages-footer.tsx'
import { NextStepRows, useHasNextSteps } from './next-steps.tsx'

type ReplyFootProps = {
  chatId?: string
  isLast: boolean
  messages: readonly TranscriptMessage[]
  onBranch?: (messageId: string) => Promise<unknown>
}

/** What stands under a finished reply; under the chat's last one also what could be sent next. */
export function ReplyFoot({ chatId, isLast, messages, onBranch }: ReplyFootProps) {
  const hasNextSteps = useHasNextSteps() && isLast
  return (
    // It lies in the room between two turns and takes none of its own.
    <div className={cn('pt-1 transition-opacity duration-(--time-travel) starting:opacity-0', !isLast && '-mb-7.5')} data-slot="reply-foot">
      <AssistantMessagesFooter chatId={chatId} isVisible={hasNextSteps} messages={messages} onBranch={onBranch} />
      {hasNextSteps && <NextStepRows />}
    </div>
  )
}
