import { diffArrays } from 'diff'
import { haveSameItems } from '@tesselwick/shared/have-same-items.ts'

type Texts = {
  /** The text as one writer had left it, from which both others come. */
  base: string
  /** What others have made of it since. */
  ours: string
  /** What the first writer had found. */
  theirs: string
}

/** Part of the three texts. `isLine`: it is one line in all of them. Otherwise, whole lines were added, removed or moved. */
type Part = { was: readonly string[]; ours: readonly string[]; theirs: readonly string[]; isLine: boolean }

/**
 * Puts back what a writer has changed, except where others have written since: those lines stay as they are. So do changed lines right beside them,
 * such as the rows of a table that got a new column. If an added or removed line stays, all of them do, since it may have come from there.
 */
export function putLinesBack({ base, ours, theirs }: Texts): string {
  const parts = partsOf(...([base, ours, theirs].map((text) => text.split('\n')) as [string[], string[], string[]]))
  if (!parts) return ours
  const goesBack = ({ theirs: found, was }: Part) => !haveSameItems(was, found)
  const stays = new Set(
    parts.filter((part) => goesBack(part) && !haveSameItems(part.was, part.ours) && !haveSameItems(part.ours, part.theirs)),
  )
  for (let size = -1; size !== stays.size;) {
    size = stays.size
    const isAnyMoved = stays.values().some(({ isLine }) => !isLine)
    for (const [index, part] of parts.entries()) {
      if (!goesBack(part)) continue
      const [before, after] = [parts[index - 1], parts[index + 1]]
      const isBeside = (stays.has(before) && areTogether(before, part)) || (stays.has(after) && areTogether(part, after))
      if (isBeside || (isAnyMoved && !part.isLine)) stays.add(part)
    }
  }
  return parts.flatMap((part) => (goesBack(part) && !stays.has(part) ? part.theirs : part.ours)).join('\n')
}

/** Whether no blank line is between them. */
const areTogether = (one: Part, next: Part) => [linesOf(one).at(-1), linesOf(next)[0]].every((line) => line?.trim() !== '')
const linesOf = ({ theirs, was }: Part) => (was.length ? was : theirs)

function partsOf(base: readonly string[], ours: readonly string[], theirs: readonly string[]): Part[] | undefined {
  const [own, other] = [sameLines(base, ours), sameLines(base, theirs)]
  if (!own || !other) return undefined
  const parts: Part[] = []
  let last = { at: 0, own: 0, other: 0 }
  const add = (to: typeof last, isLine: boolean) => {
    const part = { was: base.slice(last.at, to.at), ours: ours.slice(last.own, to.own), theirs: theirs.slice(last.other, to.other), isLine }
    if (part.was.length + part.ours.length + part.theirs.length) parts.push(part)
    last = to
  }
  for (const at of base.keys()) {
    const places = { at, own: own.get(at) ?? -1, other: other.get(at) ?? -1 }
    if (places.own < 0 || places.other < 0) continue
    add(places, false)
    add({ at: at + 1, own: places.own + 1, other: places.other + 1 }, true)
  }
  add({ at: base.length, own: ours.length, other: theirs.length }, false)
  return parts
}

/** Texts that differ more than this have hardly anything left in common. */
const MOST_CHANGED = 2000

/** Where lines with words are in a changed text. One that was corrected is still the same if it stands between the same others. */
function sameLines(base: readonly string[], changed: readonly string[]): Map<number, number> | undefined {
  const differences = diffArrays(Array.from(base), Array.from(changed), { maxEditLength: MOST_CHANGED })
  if (!differences) return undefined
  const same = new Map<number, number>()
  const runs: { gone: number[]; come: number[] }[] = [{ gone: [], come: [] }]
  let [at, now] = [0, 0]
  for (const { added, removed, value } of differences) {
    for (const line of value) {
      const run = runs[runs.length - 1]
      if (hasWords(line)) {
        if (added) run.come.push(now)
        else if (removed) run.gone.push(at)
        else {
          same.set(at, now)
          if (run.come.length + run.gone.length) runs.push({ gone: [], come: [] })
        }
      }
      if (!added) at++
      if (!removed) now++
    }
  }
  const all = { gone: runs.flatMap(({ gone }) => gone), come: runs.flatMap(({ come }) => come) }
  const likest = mostAlike(new Map(all.gone.map((line) => [line, base[line]])), new Map(all.come.map((line) => [line, changed[line]])))
  for (const { come, gone } of runs) {
    const corrected = gone.flatMap((line) => {
      const place = likest.get(line)
      return place !== undefined && come.includes(place) ? [[line, place] as const] : []
    })
    // Otherwise some were moved.
    if (corrected.every(([, place], index) => !index || corrected[index - 1][1] < place))
      for (const [line, place] of corrected) same.set(line, place)
  }
  return same
}

const hasWords = (line = '') => /[\p{L}\p{N}]/u.test(line)

type Lines = ReadonlyMap<number, string>

/** The pairs of lines that share most of their words, and more with each other than with any other line. */
function mostAlike(lines: Lines, others: Lines): Map<number, number> {
  const [places, otherPlaces] = [lines, others].map((all) => Array.from(all.keys()))
  const [words, otherWords] = [lines, others].map((all) => Array.from(all.values(), wordsOf))
  const withWord = new Map<string, number[]>()
  for (const [other, own] of otherWords.entries()) for (const word of own) withWord.getOrInsertComputed(word, () => []).push(other)
  const [best, bestOfOther] = [words, otherWords].map((all) => all.map((): { line?: number; share: number } => ({ share: 0.5 })))
  const take = (known: (typeof best)[number], line: number, share: number) => {
    if (share < known.share) return
    // Of two that are equally alike, it can be either.
    known.line = share === known.share && known.line !== undefined ? -1 : line
    known.share = share
  }
  for (const [line, own] of words.entries()) {
    const shared = new Uint32Array(otherWords.length)
    for (const word of own) for (const other of withWord.get(word) ?? []) shared[other]++
    for (const [other, count] of shared.entries()) {
      if (!count) continue
      const share = (2 * count) / (own.size + otherWords[other].size)
      take(best[line], other, share)
      take(bestOfOther[other], line, share)
    }
  }
  return new Map(
    best.flatMap(({ line: other = -1 }, line) => (bestOfOther[other]?.line === line ? [[places[line], otherPlaces[other]]] : [])),
  )
}

/** Some languages have no spaces between words. */
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })
const wordsOf = (line: string) =>
  new Set(Array.from(segmenter.segment(line)).flatMap(({ isWordLike, segment }) => (isWordLike ? segment : [])))
