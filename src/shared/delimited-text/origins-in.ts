import { diffArrays } from 'diff'
import { hasKey, type ParsedCsv, recordKey } from './parse-csv.ts'
import { NONE, sameRecords } from './same-records.ts'

/** If more has changed, rows are only known by what they have. */
const MOST_CHANGED = 5000

/**
 * Returns for each record of a table which one it was before somebody edited it, or -1. Whoever edits a table changes rows where they are, so among
 * changed rows those that still have their names are found first, and then the others in their order.
 */
export function originsIn(base: ParsedCsv, ours: ParsedCsv): number[] {
  const counts = [base.values.length, ours.values.length]
  const shorter = Math.min(...counts)
  const isSame = (one: number, other: number) => hasKey(ours, other, recordKey(base, one))
  let top = 0
  while (top < shorter && isSame(top, top)) top++
  let bottom = 0
  while (bottom < shorter - top && isSame(counts[0] - 1 - bottom, counts[1] - 1 - bottom)) bottom++
  const rowsOf = ({ values }: ParsedCsv) => values.slice(top, values.length - bottom).map((row) => row.join('\0'))
  const parts = diffArrays(rowsOf(base), rowsOf(ours), { maxEditLength: MOST_CHANGED })
  const origins = ours.values.map((_, record) => (record < top ? record : record - counts[1] + counts[0]))
  origins.fill(NONE, top, counts[1] - bottom)
  let places: number[] | undefined
  let [from, to, gone, come] = [top, top, 0, 0]
  const pairUp = () => {
    let left = Array.from({ length: gone }, (_, index) => from + index)
    const changed = Array.from({ length: come }, (_, index) => to + index)
    if (gone && come && gone + come > 2) {
      places ??= sameRecords(base, ours)
      for (const record of left) if (places[record] >= to && places[record] < to + come) origins[places[record]] = record
      left = left.filter((record) => origins[places?.[record] ?? NONE] !== record)
    }
    const others = changed.filter((record) => origins[record] === NONE)
    const isInPlace = left.length === others.length
    for (const record of others) {
      const hasCellOf = (was: number) => base.values[was].some((value, column) => value && value === ours.values[record][column])
      const same = isInPlace ? 0 : left.findIndex(hasCellOf)
      if (same < 0) continue
      origins[record] = left[same]
      left = left.slice(same + 1)
    }
    ;[from, to, gone, come] = [from + gone, to + come, 0, 0]
  }
  if (!parts) [gone, come] = [counts[0] - bottom - top, counts[1] - bottom - top]
  for (const { added, count, removed } of parts ?? []) {
    if (added) come += count
    else if (removed) gone += count
    else {
      pairUp()
      for (let index = 0; index < count; index++) origins[to++] = from++
    }
  }
  pairUp()
  return origins
}
