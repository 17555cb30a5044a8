import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { AssistantMessagesFooter } from './assistant-messages-footer.tsx'
import { NextStepRows, useHasNextSteps } from './next-steps.tsx'

type ReplyFootProps = {
  chatId?: string
  isLast: boolean
  messages: readonly TranscriptMessage[]
  onBranch?: (messageId: string) => Promise<unknown>
}

/** Shown under a finished reply. The last reply of a chat also gets suggestions for the next message. */
export function ReplyFoot({ chatId, isLast, messages, onBranch }: ReplyFootProps) {
  const hasNextSteps = useHasNextSteps() && isLast
  return (
    // The footer uses the space between two turns, and adds none.
    <div className={cn('pt-1 transition-opacity duration-(--time-travel) starting:opacity-0', !isLast && '-mb-7.5')} data-slot="reply-foot">
      <AssistantMessagesFooter chatId={chatId} isVisible={hasNextSteps} messages={messages} onBranch={onBranch} />
      {hasNextSteps && <NextStepRows />}
    </div>
  )
}
