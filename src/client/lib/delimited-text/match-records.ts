const NONE = -1

type Values = readonly (string | null)[]
/** One version of a table. */
type Records = {
  /** It has no row's name in its first cell. */
  headerRecord: number
  /** By which a record is known. */
  keyOf: (record: number) => string
  values: readonly Values[]
}

/**
 * Where each record of one version stands in another, or -1. A text that stands once is found wherever it went; records that are alike are
 * matched in their order, each as near its old place as possible; and one that was changed is known by its first cell or its neighbours.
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

  // Those that are alike went along with what stands above them.
  const expected: number[] = []
  for (let record = top, shift = 0; record < end; record++) {
    const place = places[record] ?? NONE
    if (place !== NONE) shift = place - record
    expected[record] = record + shift
  }
  for (const { from, to } of texts.values())
    if (from.length > 1 || to.length > 1) for (const [record, place] of matchAlike(from, to, expected)) match(record, place)

  const cells = { before: placesByCell(before), after: placesByCell(after) }
  /** Whether a value stands in one record of either version, and so names it. */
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
    // As many records between the same neighbours are the same ones, unless one may have taken another's place.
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

/** Pairs that never cross: first of records that stand where they are expected, then of those between them. */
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

/** By column, the records of what stands there once; each column is looked through when it is first asked about. */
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

/** Whether a record has kept at least half of what it held. */
export function holdsMost(now: Values, record: Values): boolean {
  const held = record.filter(Boolean)
  return held.filter((value) => now.includes(value)).length >= held.length / 2
}
