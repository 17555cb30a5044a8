import { keepLatest } from '../../../src/shared/keep-latest.ts'

type RepeatLimiter = (
  key: string,
  now?: number,
) => {
  allowed: boolean
  /** How many were suppressed in the key's previous interval. Only the first occurrence of a new interval reports this. */
  suppressed: number
}

/** Limits how many occurrences of the same thing are let through in an interval. */
export function createRepeatLimiter(options: { intervalMs: number; limit: number; maxKeys?: number }): RepeatLimiter {
  const { intervalMs, limit, maxKeys = 500 } = options
  const intervals = new Map<string, { startedAt: number; count: number; heldBack: number }>()

  return (key, now = Date.now()) => {
    const current = intervals.get(key)
    if (current && now - current.startedAt < intervalMs) {
      const allowed = ++current.count <= limit
      if (!allowed) current.heldBack++
      return { allowed, suppressed: 0 }
    }
    keepLatest(intervals, key, { startedAt: now, count: 1, heldBack: 0 }, maxKeys)
    return { allowed: true, suppressed: current?.heldBack ?? 0 }
  }
}
