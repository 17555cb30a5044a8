import { createContext, useContext, type ReactNode } from 'react'
import type { ReasoningPart, SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { DeveloperNote, DeveloperNoteBody } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { GONE, taskCardFacts, type TaskReadProps } from './task-facts.ts'

export type PartLookup = Pick<ReadonlyMap<string, SessionMessagePart>, 'get'>

/** What a transcript is drawn from that is no live chat's. */
export type TranscriptRecords = {
  tasks: readonly ListedTask[]
  /** By the task's session. */
  taskMessages?: Readonly<Record<string, readonly TranscriptMessage[]>>
  /** What the messages are made of, by the ids of the parts. */
  parts?: PartLookup
  developerNotes?: {
    notes: readonly DeveloperNote[]
    /** By the ids of the notes; `asked` where the chat itself still has them. */
    bodies: Pick<ReadonlyMap<string, DeveloperNoteBody>, 'get'> | 'asked'
  }
}

/** Provided around such a transcript: what it shows is then asked of nobody. */
export const TranscriptRecordsContext = createContext<TranscriptRecords | undefined>(undefined)

/** What a task's card says by the records. */
export function RecordedTaskRead({ children, from, sessionId }: TaskReadProps) {
  const tasks = useContext(TranscriptRecordsContext)?.tasks
  const task = tasks?.find(({ id }) => id === sessionId)
  return children(task ? taskCardFacts(task, from) : tasks && GONE)
}

type StepReadProps = { children: (part: ReasoningPart | ToolPart | null) => ReactNode; step: StepPart }

/** The call or thought behind a step as the records have it. */
export function RecordedStepRead({ children, step }: StepReadProps) {
  const part = useContext(TranscriptRecordsContext)?.parts?.get(step.metadata.id)
  return children(part && (isToolPart(part) || part.type === 'reasoning') ? part : null)
}
