type RepeatLimiter = (
  key: string,
  now?: number,
) => {
  allowed: boolean
  /** How many were held back in the key's interval before; told once, by the first of a new interval. */
  suppressed: number
}

/** Lets only so many occurrences of one thing through in an interval. */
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
    // Put in again, so that the map's order is that of the intervals' starts.
    intervals.delete(key)
    intervals.set(key, { startedAt: now, count: 1, heldBack: 0 })
    for (const [oldest] of intervals) {
      if (intervals.size <= maxKeys) break
      intervals.delete(oldest)
    }
    return { allowed: true, suppressed: current?.heldBack ?? 0 }
  }
}
