import { useQuery } from '@tanstack/react-query'
import { useContext, useState } from 'react'
import { useLiveChat } from '../../hooks/use-host-paths.ts'
import { childTasksOptions } from '../task/tasks-query.ts'
import { TranscriptRecordsContext } from './records-context.ts'
import { BEGINNING, GONE, isStillToBeListed, taskCardFacts, type TaskCardFacts } from './task-facts.ts'

/** What the card of a task, or of a later stretch of it, says now; nothing while that is read. */
export function useTaskFacts(sessionId: string, from?: string): TaskCardFacts | undefined {
  const records = useContext(TranscriptRecordsContext)
  const chat = useLiveChat()
  const list = useQuery({
    ...childTasksOptions(records ? undefined : chat),
    select: (tasks) => tasks.find(({ id }) => id === sessionId) ?? null,
  })
  const [askedAt] = useState(() => Date.now())
  const task = records ? (records.tasks.find(({ id }) => id === sessionId) ?? null) : list.data
  if (task) return taskCardFacts(task, from)
  // The time of the list is read for these alone: whoever reads it is drawn again with every change of any task.
  if (!records && isStillToBeListed(sessionId, task === null ? list.dataUpdatedAt : askedAt)) return BEGINNING
  return task === null ? GONE : undefined
}
