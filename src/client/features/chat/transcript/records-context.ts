import { createContext, useContext, type ReactNode } from 'react'
import type { ReasoningPart, SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { DeveloperNote, DeveloperNoteBody } from '@tesselwick/workspace/lib/transcript/developer-notes.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { GONE, taskCardFacts, type TaskReadProps } from './task-facts.ts'

export type PartLookup = Pick<ReadonlyMap<string, SessionMessagePart>, 'get'>

/** The data for a transcript that doesn't belong to a live chat. */
export type TranscriptRecords = {
  tasks: readonly ListedTask[]
  parts?: PartLookup
  developerNotes?: {
    notes: readonly DeveloperNote[]
    /** The notes' content by their ids, or `asked` if the chat itself still has it. */
    bodies: Pick<ReadonlyMap<string, DeveloperNoteBody>, 'get'> | 'asked'
  }
}

/** Provided around such a transcript, which then loads nothing from a chat. */
export const TranscriptRecordsContext = createContext<TranscriptRecords | undefined>(undefined)

/** Renders a task's card from the records. */
export function RecordedTaskRead({ children, from, sessionId }: TaskReadProps) {
  const tasks = useContext(TranscriptRecordsContext)?.tasks
  const task = tasks?.find(({ id }) => id === sessionId)
  return children(task ? taskCardFacts(task, from) : tasks && GONE)
}

type StepReadProps = { children: (part: ReasoningPart | ToolPart | null) => ReactNode; step: StepPart }

/** Renders a step's call or thought from the records. */
export function RecordedStepRead({ children, step }: StepReadProps) {
  const part = useContext(TranscriptRecordsContext)?.parts?.get(step.metadata.id)
  return children(part && (isToolPart(part) || part.type === 'reasoning') ? part : null)
}
