import type { ExceptionEvent } from '../../../src/shared/problem-reports/exception-event.ts'

const MAX_STORED_PROBLEMS = 50

/**
 * The stored events with a new one taken in: each problem once, as it was last seen, with how often
 * and since when. The problem recorded last stands last, and the oldest ones go first.
 */
export function collapseEvent(stored: readonly ExceptionEvent[], event: ExceptionEvent, limit = MAX_STORED_PROBLEMS): ExceptionEvent[] {
  const known = stored.find(({ fingerprint }) => fingerprint === event.fingerprint)
  const collapsed = known
    ? {
        ...event,
        count: known.count + event.count,
        firstAt: Math.min(known.firstAt, event.firstAt),
        lastAt: Math.max(known.lastAt, event.lastAt),
      }
    : event
  return [...stored.filter((each) => each !== known), collapsed].slice(-limit)
}
