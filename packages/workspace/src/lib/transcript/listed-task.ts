import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { Stopper } from '../topics.ts'
import type { TaskSlice } from './task-slices.ts'

/** The state of a task, with a line that describes it. */
export type TaskStanding = {
  /** `waiting`: for the person. `done`: the turn has ended, whatever its result. */
  kind: 'done' | 'failed' | 'running' | 'waiting'
  line: string
  /** A short summary of the work, once there is one. */
  summary?: string
  /** The task is over, but its line names something that it needs in order to continue. */
  isPaused?: true
}

/** A task in the chat's live list. */
export type ListedTask = {
  /** The id of the task's session. */
  id: SessionId
  chatId: ChatId
  /** The name by which the chat's agent refers to the task, such as "t1". */
  handle: string
  title: string
  createdAt: Date
  updatedAt: Date
  /** Who stopped the task's last turn. Removed when it has another one. */
  stoppedBy?: Stopper
  slices: TaskSlice[]
  status: TaskStanding
  /** The purpose of its newest call. */
  step?: string
  /** Whether the task can be stopped, because it is working or a card is waiting. */
  stoppable: boolean
  working: boolean
}
