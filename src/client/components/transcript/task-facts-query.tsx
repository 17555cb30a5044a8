import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useLiveChat } from '../../hooks/use-host-paths.ts'
import { childTasksOptions } from '../task/tasks-query.ts'
import { BEGINNING, GONE, isStillToBeListed, taskCardFacts, type TaskCardFacts, type TaskReadProps } from './task-facts.ts'

/** What the card of a task of the live chat, or of a later stretch of it, says now; nothing while that is read. */
function useTaskFacts(sessionId: string, from?: string): TaskCardFacts | undefined {
  const list = useQuery({
    ...childTasksOptions(useLiveChat()),
    select: (tasks) => tasks.find(({ id }) => id === sessionId) ?? null,
  })
  const [askedAt] = useState(() => Date.now())
  if (list.data) return taskCardFacts(list.data, from)
  const isRead = list.data === null
  // The time of the list is read for these alone: whoever reads it is drawn again with every change of any task.
  if (isStillToBeListed(sessionId, isRead ? list.dataUpdatedAt : askedAt)) return BEGINNING
  return isRead ? GONE : undefined
}

/** The `TaskRead` of a live transcript's pieces. */
export const LiveTaskRead = ({ children, from, sessionId }: TaskReadProps) => children(useTaskFacts(sessionId, from))
