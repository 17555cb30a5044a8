import { sessionPrograms } from '../../processes/background/registry.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

/** The id of a background process as `bg_2` or `%2` names it, or nothing. */
export function normalizeId(text: string): string | undefined {
  const number = /^(?:bg_|%)(\d+)$/.exec(text)?.[1]
  return number && `bg_${number}`
}

/** The background process that started the program, whether it still runs or has ended. */
export function jobStarting(pid: number, sessionId: SessionId): string | undefined {
  const jobs = sessionPrograms(sessionId).filter(({ id }) => id)
  // A number can have been given out again: who runs it now comes first.
  return (jobs.find(({ running }) => running.has(pid)) ?? jobs.findLast(({ ended }) => ended.has(pid)))?.id
}
