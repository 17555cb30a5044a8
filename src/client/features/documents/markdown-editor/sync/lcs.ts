/** With more pairs than this a table would take too long, so only unique entries are matched. */
const TABLE_LIMIT = 4_000_000

/**
 * The longest common subsequence of two lists. Returns the index of the match in the second list for each entry of the first, or -1. Equal
 * entries are matched at the first opportunity.
 */
export function lcsMatch(first: readonly string[], second: readonly string[]): number[] {
  const match = Array.from<number>({ length: first.length }).fill(-1)
  matchRange(first, second, { a: 0, aEnd: first.length, b: 0, bEnd: second.length }, match)
  return match
}

interface Ranges {
  a: number
  aEnd: number
  b: number
  bEnd: number
}

function matchRange(first: readonly string[], second: readonly string[], { a, aEnd, b, bEnd }: Ranges, match: number[]) {
  while (a < aEnd && b < bEnd && first[a] === second[b]) match[a++] = b++
  while (a < aEnd && b < bEnd && first[aEnd - 1] === second[bEnd - 1]) match[--aEnd] = --bEnd
  const rows = aEnd - a
  const columns = bEnd - b
  if (!rows || !columns) return
  if (rows * columns > TABLE_LIMIT) return matchByAnchors(first, second, { a, aEnd, b, bEnd }, match)

  const width = columns + 1
  const lengths = new Uint32Array((rows + 1) * width)
  for (let i = rows - 1; i >= 0; i--)
    for (let j = columns - 1; j >= 0; j--)
      lengths[i * width + j] =
        first[a + i] === second[b + j]
          ? lengths[(i + 1) * width + j + 1] + 1
          : Math.max(lengths[(i + 1) * width + j], lengths[i * width + j + 1])
  for (let i = 0, j = 0; i < rows && j < columns;) {
    if (first[a + i] === second[b + j]) match[a + i++] = b + j++
    else if (lengths[(i + 1) * width + j] >= lengths[i * width + j + 1]) i++
    else j++
  }
}

/** Splits the lists at entries that occur once in both and in the same order. The parts are then small enough for a table. */
function matchByAnchors(first: readonly string[], second: readonly string[], { a, aEnd, b, bEnd }: Ranges, match: number[]) {
  const places = new Map<string, { a: number; b: number }>()
  const note = (list: readonly string[], from: number, to: number, side: 'a' | 'b') => {
    for (let i = from; i < to; i++) {
      const place = places.get(list[i]) ?? { a: -1, b: -1 }
      places.set(list[i], { ...place, [side]: place[side] === -1 ? i : -2 })
    }
  }
  note(first, a, aEnd, 'a')
  note(second, b, bEnd, 'b')
  const pairs = [...places.values()].filter((place) => place.a >= 0 && place.b >= 0)
  const anchors = increasing(pairs)
  if (!anchors.length) return
  for (const anchor of [...anchors, { a: aEnd, b: bEnd }]) {
    matchRange(first, second, { a, aEnd: anchor.a, b, bEnd: anchor.b }, match)
    if (anchor.a < aEnd) match[anchor.a] = anchor.b
    a = anchor.a + 1
    b = anchor.b + 1
  }
}

/** The longest sequence of pairs that is in order in both lists. The pairs are given in the order of `a`. */
function increasing(pairs: { a: number; b: number }[]) {
  const ends: number[] = []
  const before: number[] = []
  pairs.forEach((pair, at) => {
    let low = 0
    let high = ends.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (pairs[ends[middle]].b < pair.b) low = middle + 1
      else high = middle
    }
    before[at] = ends[low - 1] ?? -1
    ends[low] = at
  })
  const run: { a: number; b: number }[] = []
  for (let at = ends.at(-1) ?? -1; at >= 0; at = before[at]) run.push(pairs[at])
  return run.reverse()
}

/**
 * Pairs unmatched entries by their position. `matches` has the index on disk for each entry of the edited list, or -1. Returns the new
 * pairs, from the index in the edited list to the index on disk.
 */
export function pairUnmatched(matches: readonly number[], diskCount: number): Map<number, number> {
  const pairs = new Map<number, number>()
  const limits = [...matches]
  for (let i = matches.length - 1, limit = diskCount; i >= 0; i--) limits[i] = limit = matches[i] >= 0 ? matches[i] : limit
  let cursor = 0
  matches.forEach((match, at) => {
    if (match >= 0) cursor = match + 1
    else if (cursor < limits[at]) pairs.set(at, cursor++)
  })
  return pairs
}
