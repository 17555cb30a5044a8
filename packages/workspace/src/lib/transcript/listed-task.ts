import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import type { Stopper } from '../topics.ts'
import type { TaskSlice } from './task-slices.ts'

/** Where a task stands, and the one line that says it. */
export type TaskStanding = {
  /** `waiting`: on the person. `done`: its turn is over, whatever came of it. */
  kind: 'done' | 'failed' | 'running' | 'waiting'
  line: string
  /** The work in a few words, once they are found. */
  summary?: string
}

/** One task of a chat as the chat's live list has it: work that the chat's agent handed to a session beside it. */
export type ListedTask = {
  /** Its session. */
  id: SessionId
  chatId: ChatId
  /** By which the chat's agent names it: "t1". */
  handle: string
  title: string
  createdAt: Date
  updatedAt: Date
  /** Who stopped its last turn, until it has another. */
  stoppedBy?: Stopper
  slices: TaskSlice[]
  status: TaskStanding
  /** What its newest call is for. */
  step?: string
  /** Whether there is anything to stop: work, or a card that waits. */
  stoppable: boolean
  working: boolean
}
