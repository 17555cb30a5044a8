import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import type { ReactNode } from 'react'

export type TaskCardFacts = {
  /** Missing until the task is in the list. */
  title?: string
  working: boolean
  failed: boolean
  stoppable: boolean
  /** The last line of the task, or of the card's stretch of it. */
  ended?: string
  /** The chat sent the task another message while it was still working. */
  handedOn?: boolean
  /** The task was stopped before it was done. */
  stopped?: boolean
  /** The task ended waiting for the person, or for something else that it needs. */
  waiting?: boolean
  /** How long it worked, without rests. */
  ranMs?: number
  /** When it would have started if it hadn't rested. */
  startedAt?: Date
  step?: string
  /** The chat's list no longer includes the task, as in a branched chat. */
  gone?: boolean
}

/** For a task that is no longer in the chat's list. */
export const GONE: TaskCardFacts = { failed: false, gone: true, stoppable: false, title: 'Task', working: false }
/** For a task that isn't in the list yet. */
export const BEGINNING: TaskCardFacts = { failed: false, stoppable: false, working: true }

type ToldTask = Pick<ListedTask, 'createdAt' | 'slices' | 'status' | 'step' | 'stoppable' | 'stoppedBy' | 'title' | 'updatedAt' | 'working'>

/**
 * The facts for a task's card. `from` is the first message of the stretch that the card stands for. Without it, the card stands for the
 * task's first stretch.
 */
export function taskCardFacts(task: ToldTask, from?: string): TaskCardFacts {
  const { createdAt, slices, status, step, stoppable, stoppedBy, title, updatedAt, working } = task
  const at = from === undefined ? 0 : slices.findIndex((slice) => slice.from === from)
  // The list doesn't include the message yet, so its work has only just begun.
  if (at < 0) return { failed: false, stoppable: false, title, working: true }
  const slice = slices.at(at)
  const began = new Date((slice?.startedAt ?? createdAt).getTime() + (slice?.restedMs ?? 0))
  if (slice && at < slices.length - 1)
    return {
      title,
      working: false,
      stoppable: false,
      failed: slice.failed === true,
      ranMs: slice.endedAt.getTime() - began.getTime(),
      startedAt: began,
      ...(slice.stopped ? { stopped: true } : slice.line !== undefined && { ended: slice.line }),
      ...(slice.handedOn && { handedOn: true }),
    }
  const ended = status.summary ?? status.line
  return {
    title,
    working,
    stoppable,
    failed: status.kind === 'failed',
    ...(ended !== undefined && { ended }),
    ...(stoppedBy && !working && { stopped: true }),
    ...((status.kind === 'waiting' || (status.isPaused && !stoppedBy)) && { waiting: true }),
    ...(!working && { ranMs: (slice?.endedAt ?? updatedAt).getTime() - began.getTime() }),
    ...(slice && { startedAt: began }),
    ...(step !== undefined && { step }),
  }
}

/** A task may be listed this long after the call that makes it began. */
const LISTED_WITHIN_MS = 10_000

/** Whether a task that is missing from the list is still to be added, rather than gone. */
export const isStillToBeListed = (startedAt: Date, listedAt: number): boolean => startedAt.getTime() > listedAt - LISTED_WITHIN_MS

/** Loads the facts for a task's card and renders `children` with them, or with undefined while they load. */
export type TaskReadProps = { children: (facts: TaskCardFacts | undefined) => ReactNode; from?: string; sessionId: string; startedAt: Date }
