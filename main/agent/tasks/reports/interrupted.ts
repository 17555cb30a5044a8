import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { failedCall, INTERRUPTED_TOOL_CALL_ERROR_TEXT } from '@tesselwick/workspace/lib/records/write/current-part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { WorkspaceTopics } from '@tesselwick/workspace/lib/topics.ts'
import type { OfSession } from '../../../base/turns/turn-hook.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { publisher } from '../../../base/publisher.ts'
import { saveNote } from '../../../base/turns/session-notes.ts'
import { isOpenCall } from '../../step/tool-calls.ts'
import { touchTask } from '../add-task.ts'
import { listChildTasks, type Task } from '../child-tasks.ts'
import { interruptedEvent, messagesOf } from './task-event.ts'

// Handles tasks that were interrupted because the app ended. Their chats read of it in their next turn, and no turn starts by itself.

const capture = captureFor('task-reports')

/** When the app quits, records which of the sessions in a turn were tasks. Returns those tasks. */
export async function noteTasksInterruptedByQuit(inTurn: readonly OfSession[]): Promise<Task[]> {
  const byChat = Map.groupBy(inTurn, ({ chatId }) => chatId)
  const noted = await Promise.all(
    Array.from(byChat, async ([chatId, sessions]) => {
      const ids = new Set(sessions.map(({ sessionId }) => sessionId))
      const tasks = await listChildTasks(chatId, (id) => ids.has(id))
      const closed = new Date()
      await Promise.all(tasks.map((task) => settleCutOffCalls(task, closed)))
      await noteInterrupted(chatId, tasks, closed).catch((error: unknown) => capture(error, { chatId }))
      return tasks
    }),
  )
  return noted.flat()
}

/**
 * Records tasks whose turn was cut off because a process ended without quitting. Tasks that had been stopped before were already reported.
 */
export async function noteTasksCutOffByCrash(id: ChatId, sessionIds: readonly SessionId[]): Promise<void> {
  const chatId = resolveChat(id)
  if (!chatId) return
  const tasks = await listChildTasks(chatId, (sessionId) => sessionIds.includes(sessionId))
  await noteInterrupted(
    chatId,
    tasks.filter(({ stoppedBy }) => !stoppedBy),
    new Date(),
  )
}

async function noteInterrupted(chatId: ChatId, tasks: readonly Task[], at: Date) {
  const own = sessionOfChat(chatId)
  if (!tasks.length || !own) return
  const oldestFirst = tasks.toSorted((one, other) => (one.id < other.id ? -1 : 1))
  const events = await Promise.all(oldestFirst.map(interruptedEvent))
  await saveNote(chatId, own, { type: 'data-taskEvent', data: { events } })
  await Promise.all(tasks.map((task) => touchTask({ at, by: 'app', chatId, sessionId: task.id })))
}

/** Ends the calls that were open when the task was cut off. A call that finished meanwhile keeps its result. */
async function settleCutOffCalls(task: Task, closed: Date): Promise<void> {
  const last = (await messagesOf(task)).findLast(({ role }) => role === 'assistant')
  const open = last?.parts.filter((part) => isToolPart(part) && isOpenCall(part)) ?? []
  await Promise.all(
    open.map(async ({ metadata: { id: partId, messageId, sessionId } }) => {
      const ended = await ChatWrites.updatePart({ chatId: task.chatId, messageId, partId, sessionId }, (part) =>
        isToolPart(part) && isOpenCall(part) ? failedCall(part, INTERRUPTED_TOOL_CALL_ERROR_TEXT, closed) : part,
      )
      if (!ended.ok) capture(ended.error, { chatId: task.chatId, sessionId })
    }),
  )
}

type CutOff = WorkspaceTopics['sessions.cutOff']

/** Interruptions announced before anybody listens, because chats are read before the agents start. */
let kept: CutOff[] | undefined

/** Must be called before anything reads the workspace's chats. */
export function keepCutOffs(): void {
  const early: CutOff[] = []
  kept = early
  const stop = publisher.subscribe('sessions.cutOff', (cutOff) => {
    if (kept === early) early.push(cutOff)
    else stop()
  })
}

/** Passes on every interruption since `keepCutOffs`, and new ones until the returned function is called. */
export function followCutOffs(hear: (cutOff: CutOff) => void): () => void {
  const early = kept ?? []
  kept = undefined
  for (const cutOff of early) hear(cutOff)
  return publisher.subscribe('sessions.cutOff', hear)
}
