import { recordKey, type ParsedCsv } from './parse-csv.ts'

const NONE = -1

/**
 * Returns the index in another version of the table for each record, or -1 if the record isn't there exactly once. Cells that were empty and are
 * filled in since make no difference. Nothing is told by its place, except where nothing has changed up to there.
 */
export function sameRecords(before: ParsedCsv, after: ParsedCsv): number[] {
  const counts = { before: before.values.length, after: after.values.length }
  const places = Array.from({ length: counts.before }, () => NONE)
  const shorter = Math.min(counts.before, counts.after)
  const isSame = (one: number, other: number) => recordKey(before, one) === recordKey(after, other)
  let top = 0
  while (top < shorter && isSame(top, top)) places[top] = top++
  let bottom = 0
  while (bottom < shorter - top && isSame(counts.before - 1 - bottom, counts.after - 1 - bottom)) {
    bottom++
    places[counts.before - bottom] = counts.after - bottom
  }
  const columns = columnsIn(before, after)
  for (let record = top; record < counts.before - bottom; record++) {
    const cells = filledCells(before.values[record])
    // If other rows had the same, nobody could tell them apart.
    if (record === before.headerRecord || onlyRecordWith(before, cells) !== record) continue
    places[record] =
      onlyRecordWith(
        after,
        cells.map(({ column, value }) => ({ column: columns[column], value })),
      ) ?? NONE
  }
  return places
}

/** Where each column is now: under the same name, if only one has that. */
function columnsIn(before: ParsedCsv, after: ParsedCsv): number[] {
  const [had, has] = [before, after].map(({ headerRecord, values }) => values[headerRecord] ?? [])
  const isOnly = (names: readonly string[], name: string) => names.indexOf(name) === names.lastIndexOf(name)
  const most = Math.max(0, ...before.values.map(({ length }) => length))
  return Array.from({ length: most }, (_, column) => {
    const name = had[column]
    return name && has.includes(name) && isOnly(had, name) && isOnly(has, name) ? has.indexOf(name) : column
  })
}

type Cell = { column: number; value: string }
export const filledCells = (values: readonly string[] = []): Cell[] => values.flatMap((value, column) => (value ? { column, value } : []))

const indexes = new WeakMap<ParsedCsv, Map<string, ReadonlyMap<string, number>>>()

/** The only row that has these cells, whatever else it has. */
export function onlyRecordWith(doc: ParsedCsv, cells: readonly Cell[]): number | undefined {
  if (!cells.length) return undefined
  const sorted = cells.toSorted((one, other) => one.column - other.column)
  const columns = sorted.map(({ column }) => column)
  const known = indexes.get(doc) ?? new Map<string, ReadonlyMap<string, number>>()
  indexes.set(doc, known)
  // Only built when the first row with these columns has to be found, since others may be looked for, too.
  const rows = known.getOrInsertComputed(columns.join(), () => {
    const found = new Map<string, number>()
    for (const record of doc.rowRecords) {
      const text = JSON.stringify(columns.map((column) => doc.values[record][column] ?? ''))
      found.set(text, found.has(text) ? NONE : record)
    }
    return found
  })
  const record = rows.get(JSON.stringify(sorted.map(({ value }) => value))) ?? NONE
  return record === NONE ? undefined : record
}
