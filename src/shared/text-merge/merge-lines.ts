import { diffArrays } from 'diff'
import { haveSameItems } from '@tesselwick/shared/have-same-items.ts'

type Texts = {
  /** The text from which both others come. */
  base: string
  ours: string
  theirs: string
}

/**
 * Makes two writers' changes to the text from which both come. Returns undefined if they can't be told apart: nothing is merged within a line, and
 * nothing by likeness. What one has changed, moved or removed, the other hasn't touched, and new lines stand beside an untouched line with words.
 */
export function mergeLines({ base, ours, theirs }: Texts): string | undefined {
  if (base === theirs || ours === theirs) return ours
  if (base === ours) return theirs
  const lines = base.split('\n')
  const [own, other] = [ours, theirs].map((text) => text.split('\n'))
  const [mine, others] = [gapsIn(lines, own), gapsIn(lines, other)]
  if (!mine || !others) return undefined
  const merged: string[] = []
  let last: Gap & { at: number; other: Gap } = { at: 0, from: 0, to: 0, other: { from: 0, to: 0 } }
  for (let at = 0; at <= lines.length; at++) {
    const [one, two] = [mine[at], others[at]]
    if (!one || !two) continue
    // First what was before this gap, and then what was put into it.
    const before = settled(lines.slice(last.at, at), own.slice(last.to, one.from), other.slice(last.other.to, two.from))
    const within = settled([], own.slice(one.from, one.to), other.slice(two.from, two.to))
    if (!before || !within) return undefined
    merged.push(...before, ...within)
    last = { at, ...one, other: two }
  }
  return merged.join('\n')
}

/** What a part has become, if only one of them has changed it, or both alike. */
function settled(was: readonly string[], ours: readonly string[], theirs: readonly string[]): readonly string[] | undefined {
  if (haveSameItems(was, theirs) || haveSameItems(ours, theirs)) return ours
  return haveSameItems(was, ours) ? theirs : undefined
}

/** Texts that differ more than this have hardly anything left in common. */
const MOST_CHANGED = 5000

type Gap = { from: number; to: number }

/**
 * For each gap between two lines of the base, where it is in the changed text, with the lines that were put into it. Among changed lines, one that
 * is blank or only a bracket tells nothing of a place: it could be any such line.
 */
function gapsIn(base: readonly string[], changed: readonly string[]): (Gap | undefined)[] | undefined {
  const parts = diffArrays(Array.from(base), Array.from(changed), { maxEditLength: MOST_CHANGED })
  if (!parts) return undefined
  const gaps: Gap[] = [{ from: 0, to: 0 }]
  let [at, now] = [0, 0]
  for (const { added, removed, value } of [...parts, { added: false, removed: false, value: [] }]) {
    if (added) now += value.length
    else if (removed) at += value.length
    else if (value.some(hasWords) || at === 0 || at + value.length === base.length) {
      gaps[at] = { from: gaps[at]?.from ?? now, to: now }
      for (const _ of value) gaps[++at] = { from: ++now, to: now }
    } else {
      at += value.length
      now += value.length
    }
  }
  return gaps
}

const hasWords = (line: string) => /[\p{L}\p{N}]/u.test(line)
