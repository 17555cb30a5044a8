import { createContext, useContext } from 'react'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { GONE, taskCardFacts, type TaskReadProps } from './task-facts.ts'

/** What a transcript is drawn from that is no live chat's. */
export type TranscriptRecords = {
  tasks: readonly ListedTask[]
  /** By the task's session. */
  taskMessages?: Readonly<Record<string, readonly TranscriptMessage[]>>
}

/** Provided around such a transcript: what it shows is then asked of nobody. */
export const TranscriptRecordsContext = createContext<TranscriptRecords | undefined>(undefined)

/** What a task's card says by the records. */
export function RecordedTaskRead({ children, from, sessionId }: TaskReadProps) {
  const tasks = useContext(TranscriptRecordsContext)?.tasks
  const task = tasks?.find(({ id }) => id === sessionId)
  return children(task ? taskCardFacts(task, from) : tasks && GONE)
}
