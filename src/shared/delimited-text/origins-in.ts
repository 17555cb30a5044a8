import { diffArrays } from 'diff'
import { hasKey, type ParsedCsv, recordKey } from './parse-csv.ts'
import { filledCells, NONE, sameRecords } from './same-records.ts'

/** If more has changed, rows are only known by what they have. */
const MOST_CHANGED = 5000
/** Among how many changed rows another one is looked for. */
const NEAR = 100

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
  let places: readonly number[] | undefined
  let [from, to, gone, come] = [top, top, 0, 0]
  const pairUp = () => {
    const [had, has] = [gone, come].map((count, side) => Array.from({ length: count }, (_, index) => (side ? to : from) + index))
    if (gone && come && gone + come > 2) {
      places ??= sameRecords(base, ours)
      for (const record of had) if (places[record] >= to && places[record] < to + come) origins[places[record]] = record
    }
    const found = new Set(has.map((record) => origins[record]))
    const left = between(had, (record) => (found.has(record) ? record : NONE))
    for (const [above, others] of between(has, (record) => origins[record])) pairInOrder(left.get(above) ?? [], others)
    ;[from, to, gone, come] = [from + gone, to + come, 0, 0]
  }
  /** How many cells a row had before and has now. */
  const likeness = (was: number, now: number) =>
    base.values[was].filter((value, column) => value && value === ours.values[now][column]).length
  /** Pairs the rows between two known ones, of which `left` were there before and `others` are now, with those that they are most like. */
  function pairInOrder(left: readonly number[], others: readonly number[]) {
    let next = 0
    for (const [at, record] of others.entries()) {
      const inPlace = left.length === others.length && at >= next ? at : NONE
      let [same, most] = [inPlace, inPlace === NONE ? 0 : likeness(left[inPlace], record)]
      for (let index = next; index < Math.min(next + NEAR, left.length); index++) {
        const count = likeness(left[index], record)
        if (count > most) [same, most] = [index, count]
      }
      // A row that had more than one word, and has none of them now, was deleted.
      if (!most && (inPlace === NONE || filledCells(base.values[left[inPlace]]).length > 1)) continue
      // A new row above a changed one may have something in common with it, too.
      if (inPlace === NONE && others.slice(at + 1, at + NEAR).some((other) => likeness(left[same], other) > most)) continue
      origins[record] = left[same]
      next = same + 1
    }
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
  // Beside rows that are alike, a changed one can seem to be gone in one place and new in another.
  const kept = new Set(origins)
  if (kept.has(NONE) && kept.size <= base.values.length) {
    places ??= sameRecords(base, ours)
    for (const [record, place] of places.entries()) if (!kept.has(record) && origins[place] === NONE) origins[place] = record
  }
  return origins
}

/** Returns the records that aren't known yet, by the last known one above them. */
function between(records: readonly number[], originOf: (record: number) => number): Map<number, number[]> {
  const unknown = new Map<number, number[]>()
  let [above, below]: [number, number[]] = [NONE, []]
  for (const record of records) {
    const origin = originOf(record)
    if (origin !== NONE) [above, below] = [origin, []]
    else if (below.push(record) === 1) unknown.set(above, below)
  }
  return unknown
}
