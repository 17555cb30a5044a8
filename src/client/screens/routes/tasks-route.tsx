import { useLocation } from '@tanstack/react-router'
import { tasksOfHref } from '../../../shared/screen-routes.ts'
import { NoTask } from '../../features/chat/tasks/no-task.tsx'
import { TaskList } from '../../features/chat/tasks/task-list.tsx'

export function TasksRoute() {
  const chat = useLocation({ select: ({ href }) => tasksOfHref(href)?.chat })
  return chat ? <TaskList chat={chat} key={chat} /> : <NoTask />
}
