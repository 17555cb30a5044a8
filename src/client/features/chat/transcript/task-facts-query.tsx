import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useLiveChat } from '../../../common/files/use-host-paths.ts'
import { childTasksOptions } from '../../../common/chats/tasks-query.ts'
import { BEGINNING, GONE, isStillToBeListed, taskCardFacts, type TaskCardFacts, type TaskReadProps } from './task-facts.ts'

/** The current facts for the card of a task in the live chat, or of one stretch of that task. Returns undefined while they load. */
function useTaskFacts({ from, sessionId, startedAt }: Omit<TaskReadProps, 'children'>): TaskCardFacts | undefined {
  const list = useQuery({
    ...childTasksOptions(useLiveChat()),
    select: (tasks) => tasks.find(({ id }) => id === sessionId) ?? null,
  })
  const [askedAt] = useState(() => Date.now())
  if (list.data) return taskCardFacts(list.data, from)
  const isRead = list.data === null
  // Only tasks that aren't in the list need its time. Reading it always would re-render every card with each change of any task.
  if (isStillToBeListed(startedAt, isRead ? list.dataUpdatedAt : askedAt)) return BEGINNING
  return isRead ? GONE : undefined
}

/** The `TaskRead` component for live transcripts. */
export const LiveTaskRead = ({ children, ...task }: TaskReadProps) => children(useTaskFacts(task))
