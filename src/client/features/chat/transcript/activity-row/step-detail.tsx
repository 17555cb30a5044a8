/*
 * Turns an opened step into its content. A blocked step ends early with its reason, before
 * anything is read. Otherwise the optional `StepRead` service supplies the step's part through a
 * render callback, and `PartDetail` picks the view from that part and the step's tool.
 */
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { StepSentence } from '../../tool-cards/step-sentence.tsx'
import { ToolCallBody } from '../../tool-cards/tool-call.tsx'
import { Button } from '../../../../kit/ui/button.tsx'
import { Delayed } from '../../../../kit/ui/delayed.tsx'
import { Skeleton } from '../../../../kit/ui/skeleton.tsx'
import { useTranscriptServices } from '../../../../common/chats/contexts.ts'
import { SessionMarkdown } from '../../../../common/markdown/session-markdown.tsx'

type StepDetailProps = { chatId?: string; step: TurnStep }

/** The content of an opened step. It imports everything that the cards need, so that closed rows don't load it. */
export function StepDetail({ chatId, step }: StepDetailProps) {
  const { openPermissions, StepRead } = useTranscriptServices()
  const { blocked } = step
  if (blocked) {
    const action = blocked.inSettings && openPermissions && (
      <Button onClick={openPermissions} size="xs" type="button" variant="secondary">
        Open Permissions
      </Button>
    )
    return <StepSentence action={action}>{blocked.why}</StepSentence>
  }
  // Passes null, not undefined: with no reader nothing will ever arrive, and undefined would leave
  // the skeleton up for good.
  if (!StepRead) return <PartDetail chatId={chatId} part={null} step={step} />
  return <StepRead step={step}>{(part) => <PartDetail chatId={chatId} part={part} step={step} />}</StepRead>
}

type PartDetailProps = StepDetailProps & { part: ReasoningPart | ToolPart | null | undefined }

/**
 * The order of the checks matters. Reasoning comes before the null check, so a thought whose part
 * is null still shows the step's own `explanation` instead of the message that it can't be shown.
 */
function PartDetail({ chatId, part, step }: PartDetailProps) {
  if (part && isToolPart(part)) return <ToolCallBody chatId={chatId} part={part} />
  if (step.tool === 'reasoning') {
    const words = part?.text ?? step.explanation ?? ''
    // The step holds the beginning of the text, which is shown until the whole text has loaded.
    return <SessionMarkdown className="pl-7 text-soft-foreground" isStreaming={step.status === 'running'} markdown={words} size="xs" />
  }
  if (part === null) return <StepSentence>This step can’t be shown.</StepSentence>
  // Only undefined, or a part that is neither a tool's nor from a reasoning step, gets this far.
  return (
    <Delayed>
      <Skeleton className="h-9 rounded-2xl" />
    </Delayed>
  )
}
