/*
 * Shows the tasks of the chat that the address names, mounted afresh for each chat, or NoTask
 * without one.
 */
import { useLocation } from '@tanstack/react-router'
import { tasksOfHref } from '../../../../shared/screen-routes.ts'
import { NoTask } from '../../../components/task/no-task.tsx'
import { TaskList } from '../../../components/task/task-list.tsx'

export function TasksRoute() {
  const chat = useLocation({ select: ({ href }) => tasksOfHref(href)?.chat })
  return chat ? <TaskList chat={chat} key={chat} /> : <NoTask />
}
