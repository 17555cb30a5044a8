/*
 * Shows the page of one task, which is identified by the chat and the task in the address.
 */
import { useLocation } from '@tanstack/react-router'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { tasksOfHref } from '../../../shared/screen-routes.ts'
import { describeTask } from '../../features/chat/tasks/describe-task.ts'
import { NoTask } from '../../features/chat/tasks/no-task.tsx'
import { TaskPage } from '../../features/chat/tasks/task-page.tsx'
import { useChildTask } from '../../common/chats/tasks-query.ts'
import { useTabSurface } from '../../common/tabs/tab-surface.ts'

export function TaskRoute() {
  // The fallback to `{}` lets an address that yields nothing be destructured, and it then ends in
  // `NoTask`.
  const { chat, task } = useLocation({ select: ({ href }) => tasksOfHref(href) }) ?? {}
  if (!chat || !task) return <NoTask />
  // The key mounts a new screen for each task, so no state carries over from one to the next.
  return <TaskScreen chat={chat} key={task} sessionId={task} />
}

/** A task's page. It also reports what the person is looking at. */
function TaskScreen(page: { chat: ChatId; sessionId: SessionId }) {
  const task = useChildTask(page.chat, page.sessionId)
  // Reports `null` for as long as there is no task to describe.
  useTabSurface('view', task ? { screen: 'task', task: describeTask(task) } : null)
  return <TaskPage {...page} />
}
