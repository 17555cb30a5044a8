import { readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { lastPlanAccountStop, planAccountNoteText } from '../../../../common/providers/plan-account-stop.ts'
import { useNow } from '../../../../kit/hooks/use-now.ts'
import { ReplyNote, ReplyNoteButton } from '../composer-dock/index.ts'

export type PlanAccountNoteProps = {
  chooseModel?: (() => void) | undefined
  isAgentRunning: boolean
  messages: readonly TranscriptMessage[]
  /** The model that the next message will use. */
  modelURI: string | null | undefined
}

/** Says above the reply box that the account behind the chat's model has just stopped a turn. It disappears once the person continues. */
export function PlanAccountNote({ chooseModel, isAgentRunning, messages, modelURI }: PlanAccountNoteProps) {
  const now = useNow()
  const stop = lastPlanAccountStop({ isAgentRunning, messages })
  // With a model of another account, the next message isn't affected.
  if (!stop || !modelURI || readModelURI(modelURI)?.provider !== stop.provider) return null
  const hasReset = stop.kind === 'usage-limit' && stop.resetsAt !== undefined && stop.resetsAt <= now
  return (
    <ReplyNote
      action={!hasReset && chooseModel && <ReplyNoteButton onClick={chooseModel}>Change model</ReplyNoteButton>}
      data-slot="plan-account-note"
      tone={hasReset ? 'neutral' : 'warn'}
    >
      {planAccountNoteText(stop, now)}
    </ReplyNote>
  )
}
