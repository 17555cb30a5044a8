import { lcsMatch } from './lcs.ts'

/** Replaces the person's blocks `from` to `to` with the file's new blocks from `nodes[0]` up to `nodes[1]`. */
export interface MergeOp {
  from: number
  to: number
  nodes: [start: number, end: number]
}

/** A block that both sides changed, by its index in the base and on both sides. */
interface Contested {
  base: number
  ours: number
  theirs: number
}

interface MergePlan {
  /** The number of places that keep the person's version although the file differs. */
  conflicts: number
  ops: MergeOp[]
  /** The conflicts in which all three versions have a single block. */
  contested: Contested[]
  /** The file's new blocks, from the first to before the last, that other conflicts leave out: at most one for each. */
  leftOut: [start: number, end: number][]
}

/**
 * Decides which of the file's new blocks to apply to the document. All three lists contain the keys of blocks: `base` is the document when
 * it was last in sync with the file, `ours` is the current document, and `theirs` the current file. What the person changed or removed
 * stays.
 */
export function planMerge(base: readonly string[], ours: readonly string[], theirs: readonly string[]): MergePlan {
  const mine = lcsMatch(base, ours)
  const kept = lcsMatch(base, theirs)
  const plan: MergePlan = { conflicts: 0, ops: [], contested: [], leftOut: [] }
  /**
   * The index of a block that the person changed, if the number of blocks between its unchanged neighbours is the same as before. Otherwise
   * -1.
   */
  const placeOf = (at: number) => {
    let low = at - 1
    while (low >= 0 && mine[low] < 0) low--
    let high = at + 1
    while (high < base.length && mine[high] < 0) high++
    const first = low < 0 ? -1 : mine[low]
    const last = high < base.length ? mine[high] : ours.length
    return last - first === high - low ? first + at - low : -1
  }
  /** The index in `ours` that corresponds to `at` in the base. */
  const placeBefore = (at: number) => {
    const changed = at < base.length && mine[at] < 0 ? placeOf(at) : -1
    return changed < 0 ? (mine.slice(at).find((place) => place >= 0) ?? ours.length) : changed
  }
  const standTogether = (from: number, to: number) => {
    for (let i = from; i < to; i++) if (mine[i] < 0 || mine[i] !== mine[from] + i - from) return false
    return true
  }

  const take = (from: number, to: number, start: number, end: number) => {
    if (from === to && start === end) return
    if (from === to) {
      const at = placeBefore(from)
      plan.ops.push({ from: at, to: at, nodes: [start, end] })
    } else if (standTogether(from, to)) {
      plan.ops.push({ from: mine[from], to: mine[to - 1] + 1, nodes: [start, end] })
    } else if (to - from === 1 && end - start < 2) {
      plan.conflicts++
      const place = start < end ? placeOf(from) : -1
      if (place >= 0) plan.contested.push({ base: from, ours: place, theirs: start })
      else plan.leftOut.push([start, end])
    } else {
      // The person has changed one of several blocks that were rewritten together. Still apply the others.
      const pairs = likeliest(base.slice(from, to), theirs.slice(start, end))
      let [b, t] = [from, start]
      for (const [inBase, inTheirs] of pairs) {
        take(b, from + inBase, t, start + inTheirs)
        take(from + inBase, from + inBase + 1, start + inTheirs, start + inTheirs + 1)
        ;[b, t] = [from + inBase + 1, start + inTheirs + 1]
      }
      // None are alike, so the new ones take the places of those that the person hasn't changed.
      for (; !pairs.length && b < to; b++) take(b, b + 1, t, mine[b] < 0 || t === end ? t : ++t)
      take(b, to, t, end)
    }
  }

  let [b, t] = [0, 0]
  for (let i = 0; i <= base.length; i++) {
    if (i < base.length && kept[i] < 0) continue
    const place = i < base.length ? kept[i] : theirs.length
    take(b, i, t, place)
    ;[b, t] = [i + 1, place + 1]
  }
  return plan
}

/** Pairs rewritten blocks in order: all of them if their number is the same, or else those that are still similar. */
function likeliest(base: readonly string[], theirs: readonly string[]): [base: number, theirs: number][] {
  if (base.length === theirs.length) return base.map((_, i) => [i, i])
  const pairs: [number, number][] = []
  let next = 0
  base.forEach((key, i) => {
    const found = theirs.findIndex((other, j) => j >= next && areAlike(key, other))
    if (found < 0) return
    pairs.push([i, found])
    next = found + 1
  })
  return pairs
}

/** Whether the beginnings and ends of two blocks are so similar that one is probably an edit of the other. */
export function areAlike(oneKey: string, otherKey: string): boolean {
  // A table has only one.
  if ([oneKey, otherKey].every((key) => key.startsWith('table_header_row'))) return true
  const [one, other] = [wordsOf(oneKey), wordsOf(otherKey)]
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one.charCodeAt(start) === other.charCodeAt(start)) start++
  let end = 0
  while (end < shorter - start && one.charCodeAt(one.length - 1 - end) === other.charCodeAt(other.length - 1 - end)) end++
  return (start + end) * 2 > shorter
}

/** The part of a key from its first text to its last, without the surrounding node names. */
const wordsOf = (key: string) => key.slice(key.indexOf('"') + 1, key.lastIndexOf('"') + 1 || undefined)
