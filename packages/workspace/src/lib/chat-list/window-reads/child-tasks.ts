import { chatAgents } from '../../chats/chat-agents.ts'
import { resolveChat, sessionOfChat } from '../../chats/chat-index.ts'
import { ChatReads } from '../../chats/chat-reads.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { SessionId } from '../../ids/store-id.ts'
import { latestStepIn } from '../../transcript/latest-step.ts'
import { taskSlices, type TaskSlice } from '../../transcript/task-slices.ts'

type Task = { chatId: ChatId; sessionId: SessionId }

/** What the room that runs tasks knows of one. */
export type TaskServices<Status> = {
  /** Where the task stands, and what to say of it. */
  taskStatus: (task: Task & { running: boolean }) => Promise<Status>
  /** Whether it has a card up that the person has yet to answer. */
  hasOpenAsks: (task: Task) => Promise<boolean>
}

export type TaskRow<Status> = {
  id: SessionId
  chatId: ChatId
  handle?: string
  title: string
  createdAt: Date
  updatedAt: Date
  slices: TaskSlice[]
  status: Status
  step?: string
  /** Whether there is anything to stop: work, or a card that waits. */
  stoppable: boolean
  working: boolean
}

/** The tasks that a chat created, the newest activity first; none for a chat that cannot be read. */
export async function childTasks<Status>(id: string, { hasOpenAsks, taskStatus }: TaskServices<Status>): Promise<TaskRow<Status>[]> {
  const chatId = resolveChat(id)
  const own = chatId && sessionOfChat(chatId)
  const sessions = own && (await ChatReads.sessions({ chatId, includeChildSessions: true }))
  if (!sessions?.ok) return []
  const tasks = sessions.value.filter(({ parentId }) => parentId === own)
  const newestFirst = tasks.toSorted((one, other) => other.updatedAt.getTime() - one.updatedAt.getTime())
  const rows = newestFirst.map(async ({ createdAt, handle, id: sessionId, title, updatedAt }): Promise<TaskRow<Status>> => {
    const task = { chatId: chatId!, sessionId }
    const working = chatAgents.isWorking(task.chatId, sessionId)
    const [transcript, status, waits] = await Promise.all([
      ChatReads.transcript({ ...task, inherited: false }),
      taskStatus({ ...task, running: working }),
      hasOpenAsks(task),
    ])
    const messages = transcript.ok ? transcript.value : []
    const step = latestStepIn(messages)
    return {
      id: sessionId,
      chatId: task.chatId,
      ...(handle !== undefined && { handle }),
      title,
      createdAt,
      updatedAt,
      slices: taskSlices(messages),
      status,
      ...(step && { step }),
      stoppable: working || waits,
      working,
    }
  })
  return Promise.all(rows)
}
