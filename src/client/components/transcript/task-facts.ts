import { madeAt } from '@tesselwick/workspace/lib/ids/mint.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { ReactNode } from 'react'

/** What a task's card says. */
export type TaskCardFacts = {
  /** Missing until the list of tasks has it. */
  title?: string
  working: boolean
  failed: boolean
  stoppable: boolean
  /** The line that the task, or the card's stretch of it, ended on. */
  ended?: string
  /** The chat sent the task its next message while it was still at work. */
  handedOn?: boolean
  /** Somebody ended it before it was done. */
  stopped?: boolean
  /** It ended waiting for the person. */
  waiting?: boolean
  ranMs?: number
  startedAt?: Date
  step?: string
  /** The chat's list no longer has it, as in a branched chat. */
  gone?: boolean
}

/** Of a task that the chat's list has no more. */
export const GONE: TaskCardFacts = { failed: false, gone: true, stoppable: false, title: 'Task', working: false }
/** Of a task that the list does not have yet. */
export const BEGINNING: TaskCardFacts = { failed: false, stoppable: false, working: true }

type ToldTask = Pick<ListedTask, 'createdAt' | 'slices' | 'status' | 'step' | 'stoppable' | 'stoppedBy' | 'title' | 'updatedAt' | 'working'>

/** `from`: the first message of the stretch that the card stands for; without it, the task's first. */
export function taskCardFacts(task: ToldTask, from?: string): TaskCardFacts {
  const { createdAt, slices, status, step, stoppable, stoppedBy, title, updatedAt, working } = task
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
    ...(stoppedBy && !working && { stopped: true }),
    ...(status.kind === 'waiting' && { waiting: true }),
    ...(!working && { ranMs: (slice?.endedAt ?? updatedAt).getTime() - began.getTime() }),
    ...(slice && { startedAt: slice.startedAt }),
    ...(step !== undefined && { step }),
  }
}

/** The transcript can name a task before the list of tasks does. */
const LISTED_WITHIN_MS = 2000

/** Whether a task that a list lacks is on its way into it, and not gone. */
export const isStillToBeListed = (sessionId: string, listedAt: number): boolean => madeAt(sessionId) > listedAt - LISTED_WITHIN_MS

/** Reads what a task's card says, and draws what `children` make of it: nothing is told until it is read. */
export type TaskReadProps = { children: (facts: TaskCardFacts | undefined) => ReactNode; from?: string; sessionId: string }
