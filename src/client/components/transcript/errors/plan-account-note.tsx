import { readModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { lastPlanAccountStop, planAccountNoteText } from '../../../lib/provider-connect/plan-account-stop.ts'
import { useNow } from '../../window/use-now.ts'
import { ReplyNote, ReplyNoteButton } from '../composer-dock/index.ts'

export type PlanAccountNoteProps = {
  chooseModel?: (() => void) | undefined
  isAgentRunning: boolean
  messages: readonly TranscriptMessage[]
  /** The model that the next message goes to. */
  modelURI: string | null | undefined
}

/** Says over the reply box that the account behind the chat's model has just stopped a turn, until the person has gone on. */
export function PlanAccountNote({ chooseModel, isAgentRunning, messages, modelURI }: PlanAccountNoteProps) {
  const now = useNow()
  const stop = lastPlanAccountStop({ isAgentRunning, messages })
  // On another account's model the next message goes its way.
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
