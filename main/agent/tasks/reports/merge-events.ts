import type { TaskEvent } from '@tesselwick/workspace/lib/session-message/data-parts/wakes.ts'
import type { NotePart } from '../../../base/session-notes.ts'

/** News of several tasks as one: one event for each task, the latest last. Nothing where the newer part is older news than what waits. */
export function mergeTaskEvents(waiting: NotePart, newer: NotePart): NotePart | undefined {
  if (waiting.type !== 'data-taskEvent' || newer.type !== 'data-taskEvent') return newer
  const events = new Map(waiting.data.events.map((event) => [event.sessionId, event]))
  for (const event of newer.data.events) {
    const before = events.get(event.sessionId)
    if (before && !replacesPendingEvent(before, event)) return undefined
    events.delete(event.sessionId)
    events.set(event.sessionId, event)
  }
  return { type: 'data-taskEvent', data: { events: Array.from(events.values()) } }
}

/** That a task is still working is no news once its end waits to be told. */
const replacesPendingEvent = (waiting: TaskEvent, newer: TaskEvent) => newer.status !== 'overdue' || waiting.status === 'overdue'
