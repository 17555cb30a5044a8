import { useLocation } from '@tanstack/react-router'
import { tasksOfHref } from '../../../../shared/screen-routes.ts'
import { TaskList } from '../../../components/task/task-list.tsx'

/** All tasks of a chat. */
export function TasksRoute() {
  const chat = useLocation({ select: ({ href }) => tasksOfHref(href)?.chat })
  return chat && <TaskList chat={chat} key={chat} />
}
