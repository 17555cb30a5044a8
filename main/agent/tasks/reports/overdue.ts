import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import { isWorking, type WorkspaceActorRef } from '../../../base/turns/workspace-actor-ref.ts'
import { listChildTasks } from '../child-tasks.ts'
import { messagesOf, stillWorkingEvent, turnStartIn } from './task-event.ts'

export const OVERDUE_CHECK_MS = 60_000
/** A task that works this long is reported, and again each time the same period has passed. */
const OVERDUE_AFTER_MS = 20 * 60_000

/** When each working task was last reported. */
const reported = new Map<SessionId, number>()

/** Reports tasks that work for unusually long, so that their chat can check whether they are still on track. */
export async function checkOverdue(
  workspaceRef: WorkspaceActorRef,
  report: (chatId: ChatId, event: TaskEvent) => void,
  now = Date.now(),
): Promise<void> {
  const chats = workspaceRef.liveChatIds().map((id) => ChatIdSchema.parse(id))
  const found = await Promise.all(chats.map((id) => listChildTasks(id, (sessionId) => isWorking(workspaceRef, id, sessionId))))
  const tasks = found.flat()
  const atWork = new Set(tasks.map(({ id }) => id))
  for (const id of reported.keys()) if (!atWork.has(id)) reported.delete(id)
  for (const task of tasks) {
    const since = reported.get(task.id) ?? turnStartIn(await messagesOf(task))?.getTime()
    if (since === undefined || now - since < OVERDUE_AFTER_MS) continue
    reported.set(task.id, now)
    const event = await stillWorkingEvent(task)
    if (isWorking(workspaceRef, task.chatId, task.id)) report(task.chatId, event)
  }
}
