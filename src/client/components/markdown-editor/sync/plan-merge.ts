import { lcsMatch } from './lcs.ts'

/** A run of the person's blocks, `from` to `to`, that the file's new blocks from `nodes[0]` up to `nodes[1]` take the place of. */
export interface MergeOp {
  from: number
  to: number
  nodes: [start: number, end: number]
}

/** A block that both sides changed: where it stood in the base, and where it is now on both sides when it still stands alone. */
export interface Contested {
  base: number
  ours: number
  theirs: number
}

interface MergePlan {
  /** How many stretches stay the person's although the file has them otherwise. */
  conflicts: number
  ops: MergeOp[]
  /** The conflicts that are about one block which all three sides have. */
  contested: Contested[]
}

/**
 * Which of the file's new blocks to take into the document. `base` is the document as last in step with the file, `ours` the
 * document now, `theirs` the file now, each as keys of blocks. What the person changed or removed stays theirs.
 */
export function planMerge(base: readonly string[], ours: readonly string[], theirs: readonly string[]): MergePlan {
  const mine = lcsMatch(base, ours)
  const kept = lcsMatch(base, theirs)
  const plan: MergePlan = { conflicts: 0, ops: [], contested: [] }
  /** Where a block that the person changed stands, when as many blocks as before lie between its unchanged neighbours. */
  const placeOf = (at: number) => {
    let low = at - 1
    while (low >= 0 && mine[low] < 0) low--
    let high = at + 1
    while (high < base.length && mine[high] < 0) high++
    const first = low < 0 ? -1 : mine[low]
    const last = high < base.length ? mine[high] : ours.length
    return last - first === high - low ? first + at - low : -1
  }
  /** Where what stands before `at` in the base ends in ours. */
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
    } else if (to - from > 1 && start === end) {
      for (let at = from; at < to; at++) take(at, at + 1, start, end)
    } else if (to - from > 1) {
      // The person is in one of several blocks that were rewritten together: the others are still taken in.
      let [b, t] = [from, start]
      for (const [inBase, inTheirs] of likeliest(base.slice(from, to), theirs.slice(start, end))) {
        take(b, from + inBase, t, start + inTheirs)
        take(from + inBase, from + inBase + 1, start + inTheirs, start + inTheirs + 1)
        ;[b, t] = [from + inBase + 1, start + inTheirs + 1]
      }
      if (b > from) take(b, to, t, end)
      else plan.conflicts++
    } else {
      plan.conflicts++
      const place = end - start === 1 ? placeOf(from) : -1
      if (place >= 0) plan.contested.push({ base: from, ours: place, theirs: start })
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

/** Which rewritten block is which, in order: all of them when they are as many, else those that are still much alike. */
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

/** Whether two blocks begin and end so much alike that one is likely an edit of the other. */
export function areAlike(oneKey: string, otherKey: string): boolean {
  const [one, other] = [wordsOf(oneKey), wordsOf(otherKey)]
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one.charCodeAt(start) === other.charCodeAt(start)) start++
  let end = 0
  while (end < shorter - start && one.charCodeAt(one.length - 1 - end) === other.charCodeAt(other.length - 1 - end)) end++
  return (start + end) * 2 > shorter
}

/** A key from its first text to its last, without the names around them. */
const wordsOf = (key: string) => key.slice(key.indexOf('"') + 1, key.lastIndexOf('"') + 1 || undefined)
