type Fields = Record<string, unknown>

/**
 * A value that was just read, with what JSON has no form for in one that records can hold: a single such value in what a tool answered
 * would keep a whole chat from ever becoming records. Dates and members without a value have theirs. The value itself is changed.
 */
export function asRecorded(value: unknown): unknown {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  if (typeof value === 'bigint') return String(value)
  if (typeof value !== 'object' || value === null || value instanceof Date) return value
  if (value instanceof URL || value instanceof RegExp) return String(value)
  if (value instanceof Error) return { name: value.name, message: value.message }
  if (ArrayBuffer.isView(value) || value instanceof Map || value instanceof Set) return asRecorded(Array.from(value as Iterable<unknown>))
  const fields = value as Fields
  for (const key of Object.keys(fields)) {
    const recorded = asRecorded(fields[key])
    if (recorded !== fields[key]) fields[key] = recorded
  }
  return value
}
