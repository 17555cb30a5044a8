import { type ParsedCsv, widthOf } from './parse-csv.ts'

export const NONE = -1

/**
 * Returns the index in another version of the table for each record, or -1 if it isn't known. Programs write a table anew: they sort it, put a column
 * in front, write 16 as 16.0 and fill in cells. So a row is known by what only it has, and by its place only where nothing has changed up to there.
 */
export const sameRecords = eachOnce((before, after: ParsedCsv): readonly number[] => {
  const places = before.values.map(() => NONE)
  if (before.headerRecord < 0 || after.headerRecord < 0) return places
  places[before.headerRecord] = after.headerRecord
  const columns = columnsIn(before, after)
  const [had, has] = [before.rowRecords, after.rowRecords]
  // Without some of their cells, different rows may look the same.
  const shorter = columns.includes(NONE) ? 0 : Math.min(had.length, has.length)
  const isSame = (one: number, other: number) => hasSameCells(before.values[one], after.values[other], columns)
  let top = 0
  while (top < shorter && isSame(had[top], has[top])) places[had[top]] = has[top++]
  let bottom = 0
  while (bottom < shorter - top && isSame(had[had.length - 1 - bottom], has[has.length - 1 - bottom])) {
    bottom++
    places[had[had.length - bottom]] = has[has.length - bottom]
  }
  const [changed, found] = [before, after].map((doc) => ({ ...doc, rowRecords: doc.rowRecords.slice(top, doc.rowRecords.length - bottom) }))
  if (!changed.rowRecords.length || !found.rowRecords.length) return places
  const isInPlace = findInPlace(before, after, columns)
  const findNamed = findByName({ after, changed, columns, found })
  for (const [row, record] of changed.rowRecords.entries()) {
    const place = found.rowRecords[row]
    places[record] = isInPlace(record, place) ? place : (findNamed(record) ?? findWhole(record) ?? NONE)
  }
  if (!columns.includes(NONE)) placeAlike()
  return places

  /** While all rows that are alike are still there, it doesn't matter which is which. */
  function placeAlike() {
    const taken = new Set(places)
    const missing = changed.rowRecords.filter((record) => places[record] === NONE)
    const free = found.rowRecords.filter((record) => !taken.has(record))
    const now = Map.groupBy(free, (record) => textIn(after.values[record], columns))
    for (const [text, records] of Map.groupBy(missing, (record) => textIn(before.values[record], [...columns.keys()]))) {
      const same = now.get(text) ?? []
      if (same.length >= records.length) for (const [index, record] of records.entries()) places[record] = same[index]
    }
  }

  function findWhole(record: number): number | undefined {
    const cells = filledCells(before.values[record]).filter(({ column }) => columns[column] !== NONE)
    // If other rows had the same, nobody could tell them apart.
    if (onlyRecordWith(changed, cells) !== record) return undefined
    return onlyRecordWith(
      found,
      cells.map(({ column, value }) => ({ column: columns[column], value })),
    )
  }
})

/** Whether a row has the same cells in another version, whatever has come to it in new columns. */
export const hasSameCells = (before: readonly string[], after: readonly string[], columns: readonly number[]): boolean =>
  columns.every((now, column) => now === NONE || isSameValue(before[column] ?? '', after[now] ?? ''))

/** Programs write 16 as 16.0, and 007 as 7. */
export const isSameValue = (one: string, other: string): boolean => one === other || plain(one) === plain(other)
const plain = (value: string) => (/^[-+]?\d{1,15}(?:\.\d*)?$/.test(value) ? String(Number(value)) : value.trim())

/**
 * Where each column is now: under the same name, if only one has that, and otherwise where most of its values are, first beside the same columns as
 * before. -1 if it is gone.
 */
export function columnsIn(before: ParsedCsv, after: ParsedCsv): number[] {
  const [had, has] = [before, after].map(({ headerRecord, values }) => values[headerRecord] ?? [])
  const named = had.map((name) => (name && isOnly(had, name) && isOnly(has, name) ? has.indexOf(name) : NONE))
  const taken = new Set(named)
  const isFree = (now: number) => now >= 0 && !taken.has(now)
  const first = named.findIndex((now) => now !== NONE)
  let moved = first < 0 ? 0 : named[first] - first
  const all = Array.from({ length: widthOf(after) }, (_, column) => column)
  return Array.from({ length: widthOf(before) }, (_, column) => {
    let now = named[column] ?? NONE
    if (now === NONE) {
      const [beside, values] = [column + moved, ownValues(before, column)]
      now = [beside, ...all].find((other) => isFree(other) && hasMostOf(values, ownValues(after, other))) ?? NONE
      const isEmpty = !values.size && !had[column] && !has[beside]
      if (now === NONE && isEmpty && isFree(beside)) now = beside
    }
    if (now !== NONE) moved = now - column
    taken.add(now)
    return now
  })
}

const isOnly = (names: readonly string[], name: string) => names.includes(name) && names.indexOf(name) === names.lastIndexOf(name)

function hasMostOf(before: ReadonlyMap<string, number>, after: ReadonlyMap<string, number>): boolean {
  const found = before.keys().reduce((count, value) => count + Number(after.has(value)), 0)
  return found * 2 > Math.min(before.size, after.size)
}

/**
 * Finds rows by their places, unless some may have moved: then changed cells have each other's values. If only whole columns were filled in anew, a row is
 * known by anything else that it still has. Otherwise it has lost one word at most and kept more, or another may have replaced it.
 */
function findInPlace(before: ParsedCsv, after: ParsedCsv, columns: readonly number[]): (record: number, place: number) => boolean {
  const [had, has] = [before.rowRecords, after.rowRecords]
  if (had.length !== has.length) return () => false
  const was = (record: number, column: number) => before.values[record][column] ?? ''
  const now = (place: number, column: number) => after.values[place][columns[column]] ?? ''
  let areWholeColumns = true
  for (const column of columns.keys()) {
    const changed = [...had.keys()].filter((row) => !isSameValue(was(had[row], column), now(has[row], column)))
    if (!changed.length) continue
    const [from, to] = [changed.map((row) => plain(was(had[row], column))), changed.map((row) => plain(now(has[row], column)))]
    if (countShared(from, to) * 2 >= changed.length) return () => false
    areWholeColumns &&= changed.length * 2 > had.length
  }
  // What all rows have tells nothing.
  const telling = [...columns.keys()].filter((column) => had.some((record) => !isSameValue(was(record, column), was(had[0], column))))
  /** Whether only this row had this word, or this number in the first column, where names stand. */
  const isName = (record: number, column: number) =>
    ownValues(before, column).get(plain(was(record, column))) === record && (!column || !/^[-+]?[\d.,]+$/.test(was(record, column)))
  return (record, place) => {
    // Two writers may have filled in the same empty row, each for something else.
    const filled = telling.filter((column) => was(record, column))
    const lost = filled.filter((column) => !isSameValue(was(record, column), now(place, column)))
    const kept = filled.length - lost.length
    if (areWholeColumns) return kept > 0
    return lost.length < 2 && kept > lost.length && !lost.some((column) => isName(record, column))
  }
}

/** How many values of a list are also in another, in any order. */
function countShared(one: readonly string[], other: readonly string[]): number {
  const left = Map.groupBy(other, (value) => value)
  return one.filter((value) => left.get(value)?.pop() !== undefined).length
}

/**
 * Finds changed rows by the columns in which most rows have a value of their own, such as names. Numbers may be counted anew, or be another row's next
 * time, so they are only asked if there are no words. A row in which most of these have changed, too, may be another one. If half of them have, the
 * first column tells, where names stand.
 */
function findByName({
  changed,
  found,
  columns,
  after,
}: {
  changed: ParsedCsv
  found: ParsedCsv
  columns: readonly number[]
  after: ParsedCsv
}) {
  const same = after.rowRecords.length - found.rowRecords.length
  const naming = columns.flatMap((now, column) => {
    if (now === NONE || countOwn(after, now) * 2 <= after.rowRecords.length) return []
    const [from, to] = [ownValues(changed, column), ownValues(found, now)]
    const values = from
      .keys()
      .filter((value) => to.has(value))
      .toArray()
    const fewer = Math.min(changed.rowRecords.length, found.rowRecords.length)
    return (same + values.length) * 2 >= same + fewer ? { column, from, to, now } : []
  })
  const withWords = naming.filter(({ now }) => hasWords(after, now))
  const asked = withWords.length ? withWords : naming.filter(({ now }) => !isCount(after, now))
  return (record: number): number | undefined => {
    const told = asked.flatMap(({ column, from, to }) => {
      const value = plain(changed.values[record][column] ?? '')
      // What several rows have tells nothing.
      return from.get(value) === record ? (to.get(value) ?? NONE) : []
    })
    const [place = NONE, ...others] = told.filter((now) => now !== NONE)
    const isSure = (others.length + 1) * 2 >= told.length + Number(told[0] !== place) && others.every((other) => other === place)
    return place !== NONE && isSure ? place : undefined
  }
}

const countOwn = (doc: ParsedCsv, column: number): number =>
  ownValues(doc, column)
    .values()
    .reduce((count, row) => count + Number(row !== NONE), 0)

/** Whether most values of a column have letters. */
const hasWords = ({ rowRecords, values }: ParsedCsv, column: number): boolean =>
  rowRecords.filter((record) => /\p{L}/u.test(values[record][column] ?? '')).length * 2 > rowRecords.length

/** Whether a column only counts the rows. */
const isCount = ({ rowRecords, values }: ParsedCsv, column: number): boolean =>
  rowRecords.every((record, row) => !row || Math.abs(Number(values[record][column]) - Number(values[rowRecords[row - 1]][column])) === 1)

/** Returns a function that makes something of a table only once for each key. */
function eachOnce<Key, Made>(make: (doc: ParsedCsv, key: Key) => Made): (doc: ParsedCsv, key: Key) => Made {
  const known = new WeakMap<ParsedCsv, Map<Key, Made>>()
  return (doc, key) => {
    const ofTable = known.get(doc) ?? new Map<Key, Made>()
    known.set(doc, ofTable)
    const made = ofTable.get(key) ?? make(doc, key)
    ofTable.set(key, made)
    return made
  }
}

/** The rows by their values in a column. -1 for a value that several have. */
const ownValues = eachOnce((doc, column: number): ReadonlyMap<string, number> => rowsBy(doc, (row) => plain(row[column] ?? '')))

/** The rows by their values in several columns, whose numbers are joined by commas. */
const rowsWith = eachOnce((doc, columns: string) => {
  const numbers = columns.split(',').map(Number)
  return rowsBy(doc, (row) => textIn(row, numbers))
})

const textIn = (row: readonly string[], columns: readonly number[]): string => columns.map((column) => plain(row[column] ?? '')).join('\0')

function rowsBy({ rowRecords, values }: ParsedCsv, textOf: (row: readonly string[]) => string): ReadonlyMap<string, number> {
  const rows = new Map<string, number>()
  for (const record of rowRecords) {
    const text = textOf(values[record])
    if (text) rows.set(text, rows.has(text) ? NONE : record)
  }
  return rows
}

type Cell = { column: number; value: string }
export const filledCells = (values: readonly string[] = []): Cell[] => values.flatMap((value, column) => (value ? { column, value } : []))

/** The only row that has these cells, whatever else it has. */
export function onlyRecordWith(doc: ParsedCsv, cells: readonly Cell[]): number | undefined {
  if (!cells.length) return undefined
  const sorted = cells.toSorted((one, other) => one.column - other.column)
  const record = rowsWith(doc, sorted.map(({ column }) => column).join()).get(sorted.map(({ value }) => plain(value)).join('\0')) ?? NONE
  return record === NONE ? undefined : record
}
