import { diffArrays } from 'diff'
import { decodeToChange } from '../../base/files/encoded-text.ts'

/** `found` and `left`: what a turn found in a file, and what it left there. `now`: what the person has made of that. */
type Contents = { found: Uint8Array; left: Uint8Array; now: Uint8Array }

/**
 * Takes a turn's part out of a text in which the person has written since. Where both changed the same words, the whole line stays as it is, and
 * `isPartly` tells of it. Returns undefined if nothing else can go, or it's no text. With `leavesReplaced`, lines of the turn that the person has
 * replaced are the person's.
 */
export function withoutPart(contents: Contents, { leavesReplaced = false } = {}): { bytes: Uint8Array; isPartly: boolean } | undefined {
  try {
    const { encode, text } = decodeToChange(contents.now)
    const [found, left] = [contents.found, contents.left].map((bytes) => decodeToChange(bytes).text)
    let isPartly = false
    const mergeWords = ({ isReplaced, sides }: Overlap): Pieces => {
      const [base, ours, theirs] = sides.map((lines) => wordsOf(` ${lines.join('\n')}`))
      // Words of several lines that were put together anew would end up anywhere.
      const words = sides.every(({ length }) => length === 1) && merge(base, ours, theirs, () => undefined)
      if (words) return [words.join('').slice(1)]
      isPartly ||= !(leavesReplaced && isReplaced)
      return sides[1]
    }
    const merged = merge(linesOf(left), linesOf(text), linesOf(found), mergeWords, true)?.join('\n')
    return merged === undefined || (isPartly && merged === text) ? undefined : { bytes: encode(merged), isPartly }
  } catch {
    // It is in an encoding that can only be read.
    return undefined
  }
}

const linesOf = (text: string) => text.split('\n')
/**
 * Each has the space before it. Punctuation is by itself at the end of a word, but not within one: half of a number, a date or a table's row makes no
 * sense with another half.
 */
const wordsOf = (text: string): string[] => text.match(/\s*(?:\S*[\p{L}\p{M}\p{N}]|\S)|\s+$/gu) ?? []

type Pieces = readonly string[]
/** What both sides have changed, before and after that. `isReplaced`: ours has none of these pieces any more. */
type Overlap = { sides: [base: Pieces, ours: Pieces, theirs: Pieces]; isReplaced: boolean }

/**
 * Makes both sides' changes to the base. `settle` decides where they overlap; if it returns nothing, there is no merged text. With `isEach`, pieces
 * that were replaced by as many others were changed one by one.
 */
function merge(
  base: Pieces,
  ours: Pieces,
  theirs: Pieces,
  settle: (overlap: Overlap) => Pieces | undefined,
  isEach = false,
): Pieces | undefined {
  const [mine, others] = [gapsIn(base, ours, isEach), gapsIn(base, theirs, isEach)]
  if (!mine || !others) return undefined
  const merged: string[] = []
  let [last, own, other] = [0, 0, 0]
  for (let at = 0; at <= base.length; at++) {
    const [one, two] = [mine[at], others[at]]
    if (!one || !two) continue
    const isReplaced = last < at && !mine.slice(last + 1, at).some(Boolean)
    // First what was before this gap, and then what was put into it.
    for (const sides of [
      [base.slice(last, at), ours.slice(own, one.from), theirs.slice(other, two.from)],
      [[], ours.slice(one.from, one.to), theirs.slice(two.from, two.to)],
    ] satisfies Overlap['sides'][]) {
      const [was, now, then] = sides
      const pieces = areSame(was, then) || areSame(now, then) ? now : areSame(was, now) ? then : settle({ sides, isReplaced })
      if (!pieces) return undefined
      merged.push(...pieces)
    }
    ;[last, own, other] = [at, one.to, two.to]
  }
  return merged
}

const areSame = (one: Pieces, other: Pieces) => one.length === other.length && one.every((piece, index) => piece === other[index])

/** Texts that differ more than this have hardly anything left in common. */
const MOST_CHANGED = 5000

/** For each gap between two pieces of the base, where it is in the changed text, with what was put into it. A gap may also be gone. */
function gapsIn(base: Pieces, changed: Pieces, isEach: boolean): ({ from: number; to: number } | undefined)[] | undefined {
  const parts = diffArrays(Array.from(base), Array.from(changed), { maxEditLength: MOST_CHANGED })
  if (!parts) return undefined
  const gaps: { from: number; to: number }[] = [{ from: 0, to: 0 }]
  let [at, now] = [0, 0]
  for (const [index, { added, removed, value }] of [...parts, { added: false, removed: false, value: [] }].entries()) {
    if (added) now += value.length
    else if (removed) {
      const isReplaced = isEach && parts[index + 1]?.added && parts[index + 1].value.length === value.length
      if (isReplaced) for (let each = 1; each < value.length; each++) gaps[at + each] = { from: now + each, to: now + each }
      at += value.length
    } else {
      gaps[at] = { from: gaps[at]?.from ?? now, to: now }
      for (const _ of value) gaps[++at] = { from: ++now, to: now }
    }
  }
  return gaps
}
