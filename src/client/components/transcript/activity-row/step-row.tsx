/*
 * Draws one step of the agent's work as a row that can be opened, with its content below it.
 * StepRow settles whether the row is open and mounts StepDetail only then, so reading a step's
 * part starts with opening it. StepDetail stops at the reason if the step was blocked; otherwise
 * it hands PartDetail the part that StepRead delivers, or null where no StepRead is provided.
 * PartDetail turns that into a tool call, reasoning text, a sentence or a skeleton.
 */
import { memo, useState } from 'react'
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { stepLine } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { useReleaseAutoScroll } from '../../document-viewers/code/transcript-scroll.ts'
import { StepSentence } from '../../message-part/step-sentence.tsx'
import { ToolCallBody } from '../../message-part/tool-call.tsx'
import { Button } from '../../ui/button.tsx'
import { Delayed } from '../../ui/delayed.tsx'
import { Skeleton } from '../../ui/skeleton.tsx'
import { useTranscriptServices } from '../contexts.ts'
import { SessionMarkdown } from '../session-markdown.tsx'
import { Badges } from './badges.tsx'
import { RowLine } from './row-line.tsx'
import { StepMark } from './step-mark.tsx'

type StepRowProps = {
  chatId?: string
  step: TurnStep
  label?: string
  opensByItself?: boolean
  /** The next row belongs to the same run of work. */
  goesOn?: boolean
}

/** One call or thought of the agent. Until it is opened, nothing but the step itself is read. */
export const StepRow = memo(function StepRow({ chatId, goesOn, label, opensByItself = false, step }: StepRowProps) {
  // Undefined until the row is first pressed. Till then a change of opensByItself still opens or
  // closes the row; afterwards the choice wins, even when it is false.
  const [chosen, setChosen] = useState<boolean>()
  const releaseAutoScroll = useReleaseAutoScroll()
  const isOpen = chosen ?? opensByItself
  const { apps, sites } = placesOf(step)
  return (
    <RowLine
      goesOn={goesOn}
      isOpen={isOpen}
      label={label ?? stepLine(step)}
      mark={<StepMark step={step} />}
      onClick={() => {
        releaseAutoScroll()
        // Negates what is shown, not what is stored: with nothing chosen and opensByItself true,
        // the first press stores false.
        setChosen(!isOpen)
      }}
      places={<Badges apps={apps} sites={sites} />}
      rowId={step.metadata.id}
    >
      {isOpen && <StepDetail chatId={chatId} step={step} />}
    </RowLine>
  )
})

/** What a step reached, each once. */
export function placesOf({ facts, sites = [] }: TurnStep): { apps: string[]; sites: string[] } {
  // A Set keeps the first of equal entries in place: sites ['a'] with hosts ['b', 'a'] give ['a',
  // 'b'].
  return {
    apps: [...new Set((facts?.apps ?? []).map(({ app }) => app))],
    sites: [...new Set([...sites, ...(facts?.hosts ?? [])])],
  }
}

export function StepDetail({ chatId, step }: Pick<StepRowProps, 'chatId' | 'step'>) {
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
  // Null says that no part will come; undefined would leave PartDetail showing its skeleton.
  if (!StepRead) return <PartDetail chatId={chatId} part={null} step={step} />
  return <StepRead step={step}>{(part) => <PartDetail chatId={chatId} part={part} step={step} />}</StepRead>
}

type PartDetailProps = Pick<StepRowProps, 'chatId' | 'step'> & { part: ReasoningPart | ToolPart | null | undefined }

function PartDetail({ chatId, part, step }: PartDetailProps) {
  if (part && isToolPart(part)) return <ToolCallBody chatId={chatId} part={part} />
  // Stands before the check for null, so that reasoning without a readable part still shows the
  // step's own explanation.
  if (step.tool === 'reasoning') {
    const words = part?.text ?? step.explanation ?? ''
    // The step carries its beginning, which stands until the whole has come.
    return <SessionMarkdown className="pl-7 text-soft-foreground" isStreaming={step.status === 'running'} markdown={words} size="xs" />
  }
  if (part === null) return <StepSentence>This step can’t be shown.</StepSentence>
  return (
    <Delayed>
      <Skeleton className="h-9 rounded-2xl" />
    </Delayed>
  )
}
