import { createContext, useContext } from 'react'
import type { TaskSlice } from '@tesselwick/workspace/lib/transcript/task-slices.ts'

/** One task of a chat, as the chat's list of tasks tells of it. */
export type ChatTask = {
  /** Its session. */
  id: string
  title: string
  createdAt: Date
  updatedAt: Date
  slices: readonly Pick<TaskSlice, 'endedAt' | 'failed' | 'from' | 'handedOn' | 'line' | 'startedAt'>[]
  status: { kind: 'done' | 'failed' | 'running' | 'waiting'; line?: string; summary?: string }
  step?: string
  stoppable: boolean
  working: boolean
}

/** The tasks of the chat that is drawn; nothing until they are read. The chat's screen provides them. */
export const ChatTasksContext = createContext<readonly ChatTask[] | undefined>(undefined)

/** What a task's card says. */
export type TaskCardFacts = {
  title: string
  working: boolean
  failed: boolean
  stoppable: boolean
  /** The line that the task, or the card's stretch of it, ended on. */
  ended?: string
  /** The chat sent the task its next message while it was still at work. */
  handedOn?: boolean
  /** It ended waiting for the person. */
  waiting?: boolean
  ranMs?: number
  startedAt?: Date
  step?: string
  /** The chat's list no longer has it, as in a branched chat. */
  gone?: boolean
}

const GONE: TaskCardFacts = { failed: false, gone: true, stoppable: false, title: 'Task', working: false }

/** `from`: the first message of the stretch that the card stands for; without it, the task's first. */
export function taskCardFacts(task: ChatTask, from?: string): TaskCardFacts {
  const { createdAt, slices, status, step, stoppable, title, updatedAt, working } = task
  const at = from === undefined ? 0 : slices.findIndex((slice) => slice.from === from)
  // The list does not know the message yet, so its work has only begun.
  if (at < 0) return { failed: false, stoppable: false, title, working: true }
  const slice = slices.at(at)
  if (slice && at < slices.length - 1)
    return {
      title,
      working: false,
      stoppable: false,
      failed: slice.failed === true,
      ranMs: slice.endedAt.getTime() - slice.startedAt.getTime(),
      startedAt: slice.startedAt,
      ...(slice.line !== undefined && { ended: slice.line }),
      ...(slice.handedOn && { handedOn: true }),
    }
  const began = slice?.startedAt ?? createdAt
  const ended = status.summary ?? status.line
  return {
    title,
    working,
    stoppable,
    failed: status.kind === 'failed',
    ...(ended !== undefined && { ended }),
    ...(status.kind === 'waiting' && { waiting: true }),
    ...(!working && { ranMs: (slice?.endedAt ?? updatedAt).getTime() - began.getTime() }),
    ...(slice && { startedAt: slice.startedAt }),
    ...(step !== undefined && { step }),
  }
}

export function useTaskFacts(sessionId: string, from?: string): TaskCardFacts | undefined {
  const tasks = useContext(ChatTasksContext)
  if (!tasks) return undefined
  const task = tasks.find(({ id }) => id === sessionId)
  return task ? taskCardFacts(task, from) : GONE
}
