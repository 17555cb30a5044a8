import { diff, presentableDiff } from '@codemirror/merge'
import { ChangeSet, Text } from '@codemirror/state'
import type { TextEdit } from '../text-edits.ts'

// Finds what another program changed in a text. Returns changes for the editor's document, in which a line break counts as one character.

type LineBreak = string

const DIFF_TIMEOUT_MS = 500
/** The diff represents each different line by one character. */
const MAX_DISTINCT_LINES = 60_000
/** Longer changes replace whole lines. */
const MAX_LETTERS = 20_000

/** Returns the changes from the first text to the second, by letters within changed lines. */
export function changesBetween(first: string, second: string, lineBreak: LineBreak): ChangeSet {
  const changes = changedLines(first, second, lineBreak).flatMap((change) => {
    const before = first.slice(change.from, change.to)
    if (!before || !change.insert || before.length + change.insert.length > MAX_LETTERS) return [change]
    return changedLetters(before, change.insert, lineBreak).map(({ from, insert, to }) => ({
      from: change.from + from,
      to: change.from + to,
      insert,
    }))
  })
  return changesFromDiff(first, changes, lineBreak)
}

/** Returns the changes from the first text to the second, line by line. */
export const lineChanges = (first: string, second: string, lineBreak: LineBreak): ChangeSet =>
  changesFromDiff(first, changedLines(first, second, lineBreak), lineBreak)

/** Converts ordered changes of a text to changes of the editor's document. No change may split a line break. */
function changesFromDiff(text: string, diffed: readonly TextEdit[], lineBreak: LineBreak): ChangeSet {
  const extra = lineBreak.length - 1
  let counted = 0
  let breaks = 0
  const placeOf = (offset: number) => {
    if (extra) breaks += countOf(lineBreak, text, counted, offset)
    counted = offset
    return offset - breaks * extra
  }
  const changes = diffed.map(({ from, insert, to }) => ({ from: placeOf(from), to: placeOf(to), insert: Text.of(insert.split(lineBreak)) }))
  return ChangeSet.of(changes, placeOf(text.length))
}

function countOf(wanted: string, text: string, from: number, to: number): number {
  let count = 0
  for (let at = text.indexOf(wanted, from); at >= 0 && at < to; at = text.indexOf(wanted, at + wanted.length)) count++
  return count
}

function changedLines(first: string, second: string, lineBreak: LineBreak): TextEdit[] {
  if (first === second) return []
  // Otherwise long files have too many different lines, and each change from outside would replace the whole text.
  const { end, start } = equalEnds(first, second, lineBreak)
  const [before, after] = [first.slice(start, first.length - end), second.slice(start, second.length - end)]
  const [lines, newLines] = [linesOf(before, lineBreak), linesOf(after, lineBreak)]
  const codes = new Map<string, string>()
  const coded = (all: readonly string[]) =>
    all
      .map((line) => {
        const code = codes.get(line) ?? codeAt(codes.size + 1)
        codes.set(line, code)
        return code
      })
      .join('')
  const [codedBefore, codedAfter] = [coded(lines), coded(newLines)]
  if (codes.size > MAX_DISTINCT_LINES) return [{ from: start, to: first.length - end, insert: after }]
  const [places, newPlaces] = [placesOf(lines), placesOf(newLines)]
  return diff(codedBefore, codedAfter, { timeout: DIFF_TIMEOUT_MS }).map(({ fromA, fromB, toA, toB }) => ({
    from: start + places[fromA],
    to: start + places[toA],
    insert: after.slice(newPlaces[fromB], newPlaces[toB]),
  }))
}

/** Skips surrogates, since the diff never splits a text next to one. */
const codeAt = (count: number) => String.fromCharCode(count < 0xd800 ? count : count + 0x800)

/** Splits a text into lines with their line breaks. The last one has none. */
function linesOf(text: string, lineBreak: LineBreak): string[] {
  const lines = text.split(lineBreak)
  return lines.map((line, index) => (index < lines.length - 1 ? line + lineBreak : line))
}

function placesOf(lines: readonly string[]): number[] {
  let at = 0
  return [0, ...lines.map((line) => (at += line.length))]
}

/** Returns how much two texts have in common at the beginning and the end, in whole lines. */
function equalEnds(first: string, second: string, lineBreak: LineBreak): { start: number; end: number } {
  const most = Math.min(first.length, second.length)
  const same = equalLength(most, (from, to) => first.slice(from, to) === second.slice(from, to))
  const start = same ? lineStart(first, same, lineBreak) : 0
  const tail = equalLength(most - start, (from, to) => fromEnd(first, from, to) === fromEnd(second, from, to))
  const next = first.indexOf(lineBreak, first.length - tail)
  const end = next < 0 ? 0 : first.length - next - lineBreak.length
  return { start, end }
}
const fromEnd = (text: string, from: number, to: number) => text.slice(text.length - to, text.length - from)
const lineStart = (text: string, at: number, lineBreak: LineBreak) => {
  // `lastIndexOf` would treat a negative position as 0.
  const before = at < lineBreak.length ? -1 : text.lastIndexOf(lineBreak, at - lineBreak.length)
  return before < 0 ? 0 : before + lineBreak.length
}

/** Compares in halves, since the engine compares long strings much faster than a loop compares letters. */
function equalLength(most: number, isEqual: (from: number, to: number) => boolean): number {
  let from = 0
  for (let step = most; step > 0;) {
    if (from + step <= most && isEqual(from, from + step)) from += step
    else step = step > 1 ? Math.ceil(step / 2) : 0
  }
  return from
}

/**
 * Replaces line breaks of two characters, so that no change can split them. It is half a surrogate pair, which no text from a file
 * contains.
 */
export const ONE_BREAK = '\uDC00'

function changedLetters(first: string, second: string, lineBreak: LineBreak): TextEdit[] {
  const isLong = lineBreak.length > 1
  const [before, after] = isLong ? [first, second].map((text) => text.replaceAll(lineBreak, ONE_BREAK)) : [first, second]
  const widthTo = (at: number) => (isLong ? at + countOf(ONE_BREAK, before, 0, at) * (lineBreak.length - 1) : at)
  return presentableDiff(before, after, { timeout: DIFF_TIMEOUT_MS }).map(({ fromA, fromB, toA, toB }) => ({
    from: widthTo(fromA),
    to: widthTo(toA),
    insert: isLong ? after.slice(fromB, toB).replaceAll(ONE_BREAK, lineBreak) : after.slice(fromB, toB),
  }))
}
