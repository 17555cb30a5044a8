import { hasKey, type ParsedCsv, recordKey } from './parse-csv.ts'

/**
 * Returns the cells of `after` that another writer changed: `row:column`, and `h:column` in the header. If rows were inserted or removed in
 * the middle, only the records that differ count as changed, not those below.
 */
export function changedCells(before: ParsedCsv, after: ParsedCsv): Set<string> {
  const counts = { before: before.values.length, after: after.values.length }
  const shorter = Math.min(counts.before, counts.after)
  const isSame = (one: number, other: number) => hasKey(after, other, recordKey(before, one))
  let top = 0
  while (top < shorter && isSame(top, top)) top++
  let bottom = 0
  while (bottom < shorter - top && isSame(counts.before - 1 - bottom, counts.after - 1 - bottom)) bottom++

  const changed = new Set<string>()
  const end = counts.after - bottom
  const mark = (record: number, name: string) => {
    for (const [column, value] of (after.values[record] ?? []).entries())
      if (counts.before !== counts.after || before.values[record]?.[column] !== value) changed.add(`${name}:${column}`)
  }
  if (after.headerRecord >= top && after.headerRecord < end) mark(after.headerRecord, 'h')
  for (const [row, record] of after.rowRecords.entries()) {
    if (record >= end) break
    if (record >= top) mark(record, String(row))
  }
  return changed
}
