import { sessionPrograms } from '../../processes/background/registry.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

/** The id of a background process written as `bg_2` or `%2`; undefined for other words. */
export function normalizeId(text: string): string | undefined {
  const number = /^(?:bg_|%)(\d+)$/.exec(text)?.[1]
  return number && `bg_${number}`
}

/** The background process that started a program, even if that program has ended. */
export function jobStarting(pid: number, sessionId: SessionId): string | undefined {
  const jobs = sessionPrograms(sessionId).filter(({ id }) => id)
  // Process numbers are reused, so prefer a program that is still running.
  return (jobs.find(({ running }) => running.has(pid)) ?? jobs.findLast(({ ended }) => ended.has(pid)))?.id
}
