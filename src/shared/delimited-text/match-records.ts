const NONE = -1

type Values = readonly (string | null)[]
/** One version of a table. */
type Records = {
  /** The header, whose first cell doesn't name a row. */
  headerRecord: number
  /** Returns the text that identifies a record. */
  keyOf: (record: number) => string
  values: readonly Values[]
}

/**
 * Returns the index in the other version for each record, or -1. A record with a unique text is found wherever it has moved. Records with
 * the same text are matched in order, each as near to its old place as possible. A changed record is recognised by its first cell or its
 * neighbours.
 */
export function matchRecords(before: Records, after: Records): number[] {
  const counts = { before: before.values.length, after: after.values.length }
  const places = Array.from({ length: counts.before }, () => NONE)
  const shorter = Math.min(counts.before, counts.after)
  const isSame = (one: number, other: number) => before.keyOf(one) === after.keyOf(other)
  let top = 0
  while (top < shorter && isSame(top, top)) places[top] = top++
  let bottom = 0
  while (bottom < shorter - top && isSame(counts.before - 1 - bottom, counts.after - 1 - bottom)) {
    bottom++
    places[counts.before - bottom] = counts.after - bottom
  }
  const [end, afterEnd] = [counts.before - bottom, counts.after - bottom]

  const taken = new Set<number>()
  const match = (record: number, place: number) => {
    places[record] = place
    taken.add(place)
  }
  const texts = new Map<string, { from: number[]; to: number[] }>()
  const withText = (text: string) => {
    const known = texts.get(text) ?? { from: [], to: [] }
    texts.set(text, known)
    return known
  }
  for (let record = top; record < end; record++) withText(before.keyOf(record)).from.push(record)
  for (let record = top; record < afterEnd; record++) withText(after.keyOf(record)).to.push(record)
  for (const { from, to } of texts.values()) if (from.length === 1 && to.length === 1) match(from[0] ?? 0, to[0] ?? 0)

  // Expect records with the same text to have moved as far as the last matched record above them.
  const expected: number[] = []
  for (let record = top, shift = 0; record < end; record++) {
    const place = places[record] ?? NONE
    if (place !== NONE) shift = place - record
    expected[record] = record + shift
  }
  for (const { from, to } of texts.values())
    if (from.length > 1 || to.length > 1) for (const [record, place] of matchAlike(from, to, expected)) match(record, place)

  const cells = { before: placesByCell(before), after: placesByCell(after) }
  /** Whether a value occurs in only one record of each version, and so identifies it. */
  const isName = (value: string, column: number, record: number, place: number) =>
    cells.before(column).get(value) === record && cells.after(column).get(value) === place
  for (let record = top; record < end; record++) {
    if (places[record] !== NONE) continue
    const name = before.values[record]?.[0] ?? ''
    const place = cells.after(0).get(name) ?? NONE
    if (place !== NONE && !taken.has(place) && isName(name, 0, record, place)) match(record, place)
  }
  for (let first = top; first < end; first++) {
    if (places[first] !== NONE) continue
    let next = first + 1
    while (next < end && places[next] === NONE) next++
    const from = first ? (places[first - 1] ?? NONE) + 1 : 0
    const to = next < counts.before ? (places[next] ?? NONE) : counts.after
    // If there are as many records between the same neighbours as before, they are the same ones, unless one may have replaced another.
    if (to - from === next - first)
      for (let record = first; record < next; record++) {
        const place = from + record - first
        const [was, now] = [before.values[record] ?? [], after.values[place] ?? []]
        const isOnlyFilled = () => was.every((value) => !value || now.includes(value))
        const isNamed = () => was.some((value, column) => value && value === now[column] && isName(value, column, record, place))
        if (!taken.has(place) && (isOnlyFilled() || isNamed())) match(record, place)
      }
    first = next
  }
  return places
}

/** Pairs up records with the same text without changing their order: first those at their expected index, then the ones between them. */
function matchAlike(from: readonly number[], to: readonly number[], expected: readonly number[]): [number, number][] {
  const pairs: [number, number][] = []
  const distance = (one: number, other: number) => Math.abs((expected[from[one] ?? 0] ?? 0) - (to[other] ?? 0))
  let [one, other] = [0, 0]
  const matchUpTo = (oneEnd: number, otherEnd: number) => {
    for (let left = Math.min(oneEnd - one, otherEnd - other); left > 0; left--) {
      while (oneEnd - one > left && distance(one + 1, other) < distance(one, other)) one++
      while (otherEnd - other > left && distance(one, other + 1) < distance(one, other)) other++
      pairs.push([from[one++] ?? 0, to[other++] ?? 0])
    }
  }
  const standing = new Map(to.map((place, index) => [place, index]))
  for (const [index, record] of from.entries()) {
    const same = standing.get(expected[record] ?? NONE)
    if (same === undefined || same < other) continue
    matchUpTo(index, same)
    pairs.push([record, to[same] ?? 0])
    ;[one, other] = [index + 1, same + 1]
  }
  matchUpTo(from.length, to.length)
  return pairs
}

/** Returns, for a column, the records whose value occurs only once in it. Each column is only searched when it is first needed. */
function placesByCell({ headerRecord, values }: Records): (column: number) => ReadonlyMap<string, number> {
  const columns = new Map<number, Map<string, number>>()
  return (column) => {
    const known = columns.get(column)
    if (known) return known
    const places = new Map<string, number>()
    for (const [record, row] of values.entries()) {
      const value = row[column]
      if (record > headerRecord && value?.trim()) places.set(value, places.has(value) ? NONE : record)
    }
    columns.set(column, places)
    return places
  }
}
